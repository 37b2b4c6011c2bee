/*
 * Shows the Blender parts of a chat by playing them from a script. A state that needs models
 * writes them first, hands its steps to `play`, and then waits for one element or text before the
 * picture is taken. The states share one application, so `play` sets the turns anew each time.
 */
import type { TurnStep } from '../../peers/helper/switches.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { preview, writeModels } from '../../test/model-steps.ts';
import { hint, say } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

const install = (content: object): TurnStep => ({ send: { type: 'blender_install', content } });

async function play(run: AppRun, steps: TurnStep[]): Promise<void> {
  // The steps are in place before the prompt goes out, since the turn it starts plays them.
  await run.setSwitches({ turns: [{ steps }] });
  await run.ask('Model a coin for the shop');
}

export const look: FeatureLook = {
  states: {
    /** The scene of a running turn, its import, and Blender's download. */
    async 'blender-live'(run) {
      const { stamped } = await writeModels(run);
      // 214 of 371 million is about 58 percent of the download, and the import stands at 3 of 8.
      // The closing `until` holds the turn open, so that the dock is seen live.
      await play(run, [
        install({ state: 'downloading', version: '4.5', received: 214e6, total: 371e6 }),
        hint('Running Python', '', 'bpy.ops.mesh.primitive_cylinder_add(vertices=64)'),
        preview('run_python', stamped),
        hint('Importing from Blender'),
        { send: { type: 'blender_import_progress', done: 3, total: 8, text: 'Uploading meshes' } },
        { until: 'stop' },
      ]);
      await run.page.waitForSelector('.blender-live-dock canvas');
    },
    async 'blender-installed'(run) {
      await play(run, [install({ state: 'ready', version: '4.5' }), { until: 'stop' }]);
      await run.page.waitForSelector('.toast.done');
    },
    async 'blender-models'(run) {
      const { stamped, hopping } = await writeModels(run);
      await play(run, [
        preview('import', stamped, 'Coin'),
        preview('rig', hopping, 'Coin, hopping'),
        say('The coin is in the game, with a hop for when it is collected.'),
      ]);
      await run.page.waitForSelector('.blender-preview-controls');
    },
    async 'blender-faults'(run) {
      const { broken } = await writeModels(run);
      // Markup in the error and the name, a path of 110 characters without a space (22, five
      // times), and a count of 9 out of 8.
      await play(run, [
        install({ state: 'error', error: `No room for <b>${'blender-4.5-linux-x64/'.repeat(5)}</b>` }),
        preview('import', broken, `<img src=x> ${'A coin with a very long name '.repeat(9)}`),
        hint('Importing from Blender'),
        {
          send: { type: 'blender_import_progress', done: 9, total: 8, text: 'Uploading meshes '.repeat(20) },
        },
        { until: 'stop' },
      ]);
      await run.waitForText('Preview no longer available.');
    },
  },
};
