/** Message boxes and the folder picker, by whatever the machine has: its desktop's dialogs, the window, the terminal. */
import { homedir } from 'node:os';
import { createInterface } from 'node:readline/promises';
import { findProgram } from '../../lib/system/find-program.ts';
import { readTrimmedText } from '../../src/js/core/outside-values.ts';
import type { HostDialog, HostMessageBoxOptions } from '../host-platform.ts';
import { runProgram } from './desktop.ts';
import { ChromiumWindow } from './window.ts';

export interface DialogOptions {
  /** No dialog can be seen: nobody is asked. */
  headless: () => boolean;
  /**
   * Only once the browser has started it is known whether a dialog can be seen, and nothing of the start covers a
   * question on the terminal.
   */
  browserStarted: () => Promise<void>;
  /** The answers of a test, given at once: the label of a button, the path of a folder. */
  answers: { button?: string; folder?: string } | null;
}

interface Question {
  title: string;
  text: string;
  buttons: string[];
}

/** Gives the label that was pressed, or nothing when the dialog was closed. */
type Ask = (question: Question) => Promise<string | undefined>;

const askZenity: Ask = async ({ title, text, buttons }) => {
  const [first = 'OK'] = buttons;
  const common = ['--title', title, '--text', text, '--no-markup', '--width', '420'];
  if (buttons.length < 2) {
    await runProgram('zenity', ['--info', '--ok-label', first, ...common]);
    return first;
  }
  const labels = buttons.flatMap((label) => ['--extra-button', label]);
  return (await runProgram('zenity', ['--question', '--switch', ...labels, ...common])).output || undefined;
};

const askKdialog: Ask = async ({ title, text, buttons }) => {
  const [yes = 'OK', no, cancel] = buttons;
  if (no === undefined) {
    await runProgram('kdialog', ['--title', title, '--msgbox', text]);
    return yes;
  }
  const labels = ['--yes-label', yes, '--no-label', no, ...(cancel ? ['--cancel-label', cancel] : [])];
  const kind = cancel ? '--yesnocancel' : '--yesno';
  const { code } = await runProgram('kdialog', ['--title', title, ...labels, kind, text]);
  return buttons[code];
};

const askOnTerminal: Ask = async ({ title, text, buttons }) => {
  const terminal = createInterface({ input: process.stdin, output: process.stdout });
  const choices = buttons.map((label, index) => `  ${index + 1}  ${label}`).join('\n');
  try {
    const answer = await terminal.question(`\n${title}\n${text}\n${choices}\nNumber: `);
    return buttons[Number.parseInt(answer, 10) - 1];
  } catch {
    return undefined; // Ctrl-C closes a dialog, as Escape does.
  } finally {
    terminal.close();
  }
};

/** The window's own dialogs have two buttons at most, which they label themselves. */
function askInWindow(window: ChromiumWindow): Ask {
  return async ({ title, text, buttons }) => {
    const [first = 'OK', second] = buttons;
    const message = `${title}\n\n${text}`;
    if (second === undefined) {
      await window.webContents.ask('alert', message);
      return first;
    }
    const choices = `OK: ${first}\nCancel: ${second}`;
    const confirmed = await window.webContents.ask('confirm', `${message}\n\n${choices}`);
    return confirmed === true ? first : second;
  };
}

export function createDialogs({ headless, browserStarted, answers }: DialogOptions) {
  /** Shown while the application quits, which waits for them. */
  const errorBoxes = new Set<Promise<unknown>>();

  function chooseWay(window: object | null, buttons: number): Ask | null {
    if (!headless() && findProgram('zenity')) return askZenity;
    if (!headless() && findProgram('kdialog')) return askKdialog;
    if (!headless() && window instanceof ChromiumWindow && buttons <= 2) return askInWindow(window);
    return process.stdin.isTTY ? askOnTerminal : null;
  }

  async function ask(window: object | null, options: HostMessageBoxOptions): Promise<{ response: number }> {
    const { title = 'Quorvex Studio', message, detail, buttons = ['OK'] } = options;
    const text = detail ? `${message}\n\n${detail}` : message;
    const closed = options.cancelId ?? buttons.length - 1;
    await browserStarted();
    const way = chooseWay(window, buttons.length);
    if (!answers && !way)
      console.error(`${title}: ${text}\nNobody can be asked here; taken: ${buttons[closed]}`);
    const label = answers ? answers.button : await way?.({ title, text, buttons });
    const response = buttons.indexOf(label ?? '');
    return { response: response < 0 ? closed : response };
  }

  async function pickFolder(window: object, title: string): Promise<string> {
    if (answers) return answers.folder ?? '';
    if (headless()) return '';
    if (findProgram('zenity')) {
      return (await runProgram('zenity', ['--file-selection', '--directory', '--title', title])).output;
    }
    if (findProgram('kdialog')) {
      return (await runProgram('kdialog', ['--title', title, '--getexistingdirectory', homedir()])).output;
    }
    const typed =
      window instanceof ChromiumWindow && (await window.webContents.ask('prompt', title, homedir()));
    return readTrimmedText(typed);
  }

  const dialog: HostDialog = {
    showMessageBox: (...args: [HostMessageBoxOptions] | [object, HostMessageBoxOptions]) =>
      args.length === 1 ? ask(null, args[0]) : ask(...args),
    showErrorBox(title, message) {
      console.error(`${title}: ${message}`);
      const shown = ask(null, { type: 'error', title, message });
      errorBoxes.add(shown);
    },
    async showOpenDialog(window, { title = 'Select a folder' }) {
      const folder = await pickFolder(window, title);
      return { canceled: !folder, filePaths: folder ? [folder] : [] };
    },
  };
  return { dialog, errorsRead: () => Promise.allSettled(errorBoxes) };
}
