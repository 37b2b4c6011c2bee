/*
 * Checks row by row which kind is guessed from a path and a file name.
 */
import { expect, test } from 'vitest';
import { inferScriptTypeFromPath } from './script-kinds.ts';

// The fourth path ends in `.server.lua`, yet without a file name only the container in it counts.
test.each([
  ['', 'a.server.lua', 'file'],
  ['game.ServerScriptService.Main', 'Main.server.luau', 'Script'],
  ['src/ui/Menu.client.lua', 'Menu.client.lua', 'LocalScript'],
  ['src/ServerScriptService/Main.server.lua', undefined, 'ModuleScript'],
  ['Game.Workspace.Door', undefined, 'ModuleScript'],
  ['src/tools/build.lua', 'build.lua', 'file'],
])('%s with the name %s is a %s', (path, fileName, expected) => {
  expect(inferScriptTypeFromPath(path, fileName)).toBe(expected);
});
