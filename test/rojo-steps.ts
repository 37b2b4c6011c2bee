/** A stand-in for the `rojo` command, and a project for it to serve. */
import { mkdir, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { AppRun } from './app-kit.ts';

/** A stand-in for Rojo, which serves for as long as its folder has a project file. */
const ROJO = `#!/bin/sh
[ "$1" = --version ] && exec echo "Rojo 7.4.4"
if [ -e default.project.json ]; then
  echo "[WARN  librojo] <Workspace> & its children are not in the project" >&2
  printf 'Rojo server listening:\\n  Address: localhost\\n  Port:    34872\\n'
  while [ -e default.project.json ]; do sleep 0.1; done
fi
echo "[ERROR rojo] Rojo requires a project file, but no project file was found in path $PWD" >&2
exit 1
`;

const gameFolder = (run: AppRun) => join(run.userData, 'lanternfall');
export const rojoProjectFile = (run: AppRun) => join(gameFolder(run), 'default.project.json');

/** Puts Rojo on the machine; for `prepare` of a run. */
export async function installRojo(run: AppRun): Promise<void> {
  const tools = join(run.userData, 'tools');
  for (const folder of [tools, gameFolder(run)]) await mkdir(folder);
  await writeFile(join(tools, 'rojo'), ROJO, { mode: 0o755 });
  run.env.PATH = [tools, process.env.PATH].join(delimiter);
}

export async function openChatInRojoProject(run: AppRun): Promise<void> {
  await writeFile(rojoProjectFile(run), '{}');
  await run.page.evaluate(`app.dragDrop.handleDroppedFolder(${JSON.stringify(gameFolder(run))})`);
  await run.newChat();
}
