/** Models for a turn that the helper plays from a script. */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buildCoinGlb } from '../peers/helper/agent/coin-model.ts';
import { paintCoinFace } from '../peers/helper/agent/pictures.ts';
import { pictureFolder } from '../peers/helper/helper.ts';
import type { TurnStep } from '../peers/helper/switches.ts';
import type { AppRun } from './app-kit.ts';

/**
 * A step in which the helper sends one preview message. The count of objects is fixed at 1, and
 * the name is empty unless given.
 */
export const preview = (tool: 'import' | 'rig' | 'run_python', path: string, name = ''): TurnStep => ({
  send: { type: 'blender_preview', path, objects: 1, tool, name },
});

/** Writes them where the helper serves them from, and gives their paths. */
export async function writeModels({ userData }: AppRun) {
  // Taken from the helper's own function, so both sides agree on the folder.
  const folder = pictureFolder(userData);
  await mkdir(folder, { recursive: true });
  const write = async (name: string, content: Uint8Array) => {
    await writeFile(join(folder, name), content);
    return join(folder, name);
  };
  const face = paintCoinFace();
  // `stamped` has a space and a `#` in its name, which an address must escape. `broken` holds just
  // the first 200 bytes of a model, and `missing` is a path to which nothing is written.
  return {
    stamped: await write('stamped #1.glb', buildCoinGlb({ face })),
    hopping: await write('hopping.glb', buildCoinGlb({ face, hops: true })),
    broken: await write('broken.glb', buildCoinGlb().subarray(0, 200)),
    missing: join(folder, 'missing.glb'),
  };
}
