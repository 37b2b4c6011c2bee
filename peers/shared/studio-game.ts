/**
 * The game that is "open in Studio": a folder of scripts in the user-data folder. The helper's agent works on it, and the
 * site writes to it when the application takes an edit back.
 */
import { randomUUID } from 'node:crypto';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ScriptType } from '../../app/src/js/core/records.ts';
import { exists, replaceFile } from './files.ts';
import { SAMPLE_SCRIPTS } from './sample-game.ts';

const EXTENSIONS = [
  ['.server.luau', 'Script'],
  ['.client.luau', 'LocalScript'],
  ['.server.lua', 'Script'],
  ['.client.lua', 'LocalScript'],
  ['.luau', 'ModuleScript'],
  ['.lua', 'ModuleScript'],
] as const satisfies readonly (readonly [string, ScriptType])[];

const GAME_PATH = /^game(\.[A-Za-z0-9_ -]+)+$/;

export interface ScriptPlace {
  /** `game.ServerScriptService.Foo` */
  gamePath: string;
  scriptType: ScriptType;
}

export function studioGameFolder(userData: string): string {
  return join(userData, 'studio-game');
}

/** Null for a file that is no script. */
export function placeOfFile(relativePath: string): ScriptPlace | null {
  const path = relativePath.replace(/\\/g, '/').replace(/^(\.\/)?(src\/)?/, '');
  const kind = EXTENSIONS.find(([extension]) => path.endsWith(extension));
  if (!kind) return null;
  const [extension, scriptType] = kind;
  const parts = path.slice(0, -extension.length).split('/');
  if (parts.at(-1) === 'init') parts.pop();
  return { gamePath: ['game', ...parts].join('.'), scriptType };
}

async function fileOfScript(folder: string, gamePath: string): Promise<string | null> {
  if (!GAME_PATH.test(gamePath)) return null;
  const stem = join(folder, ...gamePath.split('.').slice(1));
  for (const [extension] of EXTENSIONS) {
    if (await exists(stem + extension)) return stem + extension;
  }
  return null;
}

export async function hasScript(folder: string, gamePath: string): Promise<boolean> {
  return (await fileOfScript(folder, gamePath)) !== null;
}

/** As in Studio, only the text changes: a script that is taken back to nothing stays, and keeps its kind. */
export async function restoreScript(folder: string, gamePath: string, content: string): Promise<boolean> {
  if (!GAME_PATH.test(gamePath)) return false;
  const present = await fileOfScript(folder, gamePath);
  if (!present && content === '') return true;
  await replaceFile(present ?? `${join(folder, ...gamePath.split('.').slice(1))}.server.luau`, content);
  return true;
}

/** Lays the sample game out, as a whole, where none is yet; the user's own changes to it stay. */
export async function ensureStudioGame(userData: string): Promise<string> {
  const folder = studioGameFolder(userData);
  if (await exists(folder)) return folder;
  const staging = `${folder}.${randomUUID()}`;
  for (const [path, source] of Object.entries(SAMPLE_SCRIPTS)) await replaceFile(join(staging, path), source);
  await rename(staging, folder).catch(() => rm(staging, { recursive: true })); // another process was quicker
  return folder;
}
