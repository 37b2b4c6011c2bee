/** What the agent does in Studio and Blender. Nothing of either runs: the pictures are painted, the outputs are known. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Turn } from '../turn.ts';
import { buildCoinGlb } from './coin-model.ts';
import { paintBurst, paintCoin, paintCoinFace, paintScreenshot, RENDER_SIZE } from './pictures.ts';

const RENDERS = [
  { name: 'Gold coin', metal: [246, 196, 72] },
  { name: 'Silver coin', metal: [196, 204, 214] },
  { name: 'Ruby coin', metal: [222, 78, 92] },
] as const;

const MODEL_SCRIPT = `import bpy

bpy.ops.mesh.primitive_cylinder_add(vertices=64, radius=1, depth=0.24)
coin = bpy.context.object
coin.name = "Coin"
coin.data.materials.append(bpy.data.materials.new("Gold"))`;

const STAMP_SCRIPT = `nodes = bpy.data.materials["Gold"].node_tree
face = nodes.nodes.new("ShaderNodeTexImage")
face.image = bpy.data.images.load("//coin-face.png")
nodes.links.new(face.outputs["Color"], nodes.nodes["Principled BSDF"].inputs["Base Color"])`;

const BLENDER = { version: '4.5', total: 371_000_000 } as const;

const SERVER_CHECK = `local player = game.Players:GetPlayers()[1]
player.Character:PivotTo(workspace.Course.Pads["7"].CFrame + Vector3.new(0, 4, 0))
task.wait(1)
player:LoadCharacter()
print("Stage", player.leaderstats.Stage.Value)`;

const CLIENT_CHECK = `local gui = game.Players.LocalPlayer.PlayerGui
print("Interfaces", #gui:GetChildren())`;

export class Studio {
  readonly #turn: Turn;
  readonly #pictures: string;

  constructor(turn: Turn, pictures: string) {
    this.#turn = turn;
    this.#pictures = pictures;
  }

  /** A new name each time: the page never asks for the same picture twice. */
  async #save(extension: 'png' | 'glb', content: Uint8Array, folder = this.#pictures): Promise<string> {
    await mkdir(folder, { recursive: true });
    const path = join(folder, `${randomUUID()}.${extension}`);
    await writeFile(path, content);
    return path;
  }

  async run(command: string, output: string): Promise<void> {
    await this.#turn.hint('Running Studio command', '', command);
    this.#turn.actions += 1;
    this.#turn.send({ type: 'command_output', command, output });
  }

  async playtest(verdict: string): Promise<void> {
    const turn = this.#turn;
    turn.send({ type: 'playtest_event', event: 'start' });
    await turn.pause(2);
    turn.send({ type: 'playtest_script', scriptId: 'server-1', runContext: 'server', code: SERVER_CHECK });
    await turn.pause();
    const screenshots = [];
    for (const [filename, place, jumping] of [
      ['On the first island', 0.05, false],
      ['Jumping across', 0.42, true],
      ['Back at the last pad', 0.86, false],
    ] as const) {
      screenshots.push({ path: await this.#save('png', paintScreenshot(place, jumping)), filename });
      turn.send({ type: 'playtest_script_update', scriptId: 'server-1', screenshots: [...screenshots] });
      await turn.pause();
    }
    turn.send({ type: 'playtest_script', scriptId: 'client-1', runContext: 'client', code: CLIENT_CHECK });
    await turn.pause();
    turn.actions += 2;
    turn.send({ type: 'playtest_result', content: { message: verdict } });
    turn.send({ type: 'playtest_event', event: 'stop', message: verdict });
  }

  /** The first request that needs Blender installs it. */
  async installBlender(): Promise<void> {
    const turn = this.#turn;
    const mark = join(this.#pictures, 'blender-installed');
    if (existsSync(mark)) return;
    for (const share of [0.08, 0.31, 0.58, 0.84, 1]) {
      const received = Math.round(BLENDER.total * share);
      turn.send({ type: 'blender_install', content: { state: 'downloading', ...BLENDER, received } });
      await turn.pause(0.3);
    }
    for (const state of ['verifying', 'extracting', 'ready'] as const) {
      turn.send({ type: 'blender_install', content: { state, version: BLENDER.version } });
      await turn.pause(0.6);
    }
    await mkdir(this.#pictures, { recursive: true });
    await writeFile(mark, BLENDER.version);
  }

  async #preview(tool: 'run_python' | 'import' | 'rig', name: string, model: Uint8Array): Promise<void> {
    this.#turn.send({
      type: 'blender_preview',
      path: await this.#save('glb', model),
      objects: 1,
      tool,
      name,
    });
  }

  async buildCoin(): Promise<void> {
    const turn = this.#turn;
    await turn.hint('Running Python', '', MODEL_SCRIPT);
    turn.send({ type: 'command_output', command: MODEL_SCRIPT, output: 'Coin: 128 vertices, 1 material' });
    await this.#preview('run_python', 'Coin', buildCoinGlb());
    await turn.pause();
    await turn.hint('Running Python', '', STAMP_SCRIPT);
    await this.#preview('run_python', 'Coin', buildCoinGlb({ face: paintCoinFace() }));
    await turn.hint('Checking Blender render');
    const render = await this.#save('png', paintCoin(0.35));
    turn.send({
      type: 'chat_image',
      path: render,
      caption: 'First render',
      source: 'blender',
      ...RENDER_SIZE,
    });
    await turn.pause();
  }

  async renderCoins(): Promise<void> {
    const turn = this.#turn;
    const galleryId = randomUUID();
    // The page offers to open only folders of this form.
    const dir = join(this.#pictures, 'Quorvex', 'Renders', `Coins-${galleryId.slice(0, 8)}`);
    const images = await Promise.all(
      RENDERS.map(async ({ name, metal }) => ({
        path: await this.#save('png', paintCoin(0.25, metal), dir),
        name,
        ...RENDER_SIZE,
      })),
    );
    const gallery = {
      type: 'render_gallery',
      gallery_id: galleryId,
      title: 'Coins',
      dir,
    } as const;
    turn.send({ ...gallery, images });
    await turn.pause(2);
    const uploaded = images.map((image, index) =>
      index === images.length - 1
        ? { ...image, upload_error: 'Roblox is limiting uploads. Try again in a minute.' }
        : { ...image, asset_id: String(91820473615 + index * 7) },
    );
    turn.send({ ...gallery, images: uploaded });
  }

  async importCoin(): Promise<void> {
    const turn = this.#turn;
    await turn.hint('Importing from Blender');
    const total = 4;
    for (const [done, text] of [
      'Uploading meshes',
      'Uploading textures',
      'Loading',
      'Placing the model',
    ].entries()) {
      const session = { session_id: turn.request.chatId };
      turn.send({
        type: 'blender_import_progress',
        ...session,
        phase: 'import',
        done,
        total,
        objects: 1,
        text,
      });
      await turn.pause();
    }
    turn.actions += 1;
    await this.#preview('import', 'Coin', buildCoinGlb({ face: paintCoinFace() }));
  }

  async rigCoin(): Promise<void> {
    await this.#turn.hint('Importing animation', 'Hop');
    this.#turn.actions += 1;
    await this.#preview('rig', 'Coin, hopping', buildCoinGlb({ face: paintCoinFace(), hops: true }));
  }

  async showEffect(name: string): Promise<void> {
    const turn = this.#turn;
    for (const view of ['front', 'top'] as const) {
      for (const seconds of [0.1, 0.4, 0.8, 1.2]) {
        const path = await this.#save('png', paintBurst(seconds, view === 'top'));
        turn.send({ type: 'chat_image', path, vfx_sheet: name, vfx_time: seconds, view, ...RENDER_SIZE });
        await turn.pause(0.4);
      }
    }
    turn.actions += 1;
  }
}
