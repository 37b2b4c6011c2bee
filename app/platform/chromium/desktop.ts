/** The few programs of a desktop that the host asks for help: its dialogs, its browser and its file manager. */
import { spawn } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { HostShell } from '../host-platform.ts';

/** An opener that still runs after this time has accepted the request: some stay as long as the browser does. */
const ACCEPTED_AFTER_MS = 3000;

export interface ProgramEnd {
  code: number;
  output: string;
}

/** Runs a program to its end, for as long as the user lets it wait; it doesn't outlive the host. */
export function runProgram(file: string, args: string[]): Promise<ProgramEnd> {
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, { stdio: ['ignore', 'pipe', 'ignore'] });
    const endWithHost = () => child.kill();
    process.once('exit', endWithHost);
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    child.on('error', reject);
    child.on('close', (code) => {
      process.off('exit', endWithHost);
      resolve({ code: code ?? 1, output: output.trim() });
    });
  });
}

function opener(): string {
  return process.platform === 'darwin' ? 'open' : 'xdg-open';
}

/** Settles as soon as the desktop has accepted or refused. */
function launch(file: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, { stdio: 'ignore', detached: true });
    child.unref();
    const accepted = setTimeout(resolve, ACCEPTED_AFTER_MS);
    child.on('error', reject);
    child.on('exit', (code) => {
      clearTimeout(accepted);
      if (code === 0) resolve();
      else reject(new Error(`${file} could not open it (exit code ${code})`));
    });
  });
}

async function reveal(path: string): Promise<void> {
  if (process.platform === 'darwin') return launch('open', ['-R', path]);
  const manager = 'org.freedesktop.FileManager1';
  const args = [
    '--session',
    '--print-reply',
    `--dest=${manager}`,
    '/org/freedesktop/FileManager1',
    `${manager}.ShowItems`,
    `array:string:${pathToFileURL(path)}`,
    'string:',
  ];
  await launch('dbus-send', args).catch(() => launch(opener(), [dirname(path)]));
}

/** With `recordPath` nothing opens: each request becomes a line of that file, for tests. */
export function createShell({ recordPath }: { recordPath: string | undefined }): HostShell {
  const record = (kind: string, target: string) => {
    if (recordPath) appendFileSync(recordPath, `${kind} ${target}\n`);
    return recordPath !== undefined;
  };
  return {
    async openExternal(url) {
      if (!record('browser', url)) await launch(opener(), [url]);
    },
    async openPath(path) {
      if (record('opened', path)) return '';
      return launch(opener(), [path]).then(
        () => '',
        (error: Error) => error.message,
      );
    },
    showItemInFolder(path) {
      if (record('revealed', path)) return;
      reveal(path).catch((error: Error) => console.error(`Could not show ${path}:`, error.message));
    },
  };
}
