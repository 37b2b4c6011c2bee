/** The game's scripts as the agent handles them: everything goes through the application's shell and is reported. */
import { join } from 'node:path';
import type { ScriptType } from '../../../app/src/js/core/records.ts';
import { placeOfFile } from '../../shared/studio-game.ts';
import type { Turn } from '../turn.ts';
import { diffOf } from './diff.ts';

export interface Script {
  /** Relative to the game's folder. */
  file: string;
  gamePath: string;
  scriptType: ScriptType;
}

export interface Match {
  script: Script;
  line: number;
}

const END_OF_SCRIPT = 'END_OF_SCRIPT';

function quote(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}

export function scriptAt(file: string): Script | null {
  const place = placeOfFile(file);
  return place && { file, ...place };
}

export class Game {
  readonly #turn: Turn;

  constructor(turn: Turn) {
    this.#turn = turn;
  }

  async list(): Promise<Script[]> {
    await this.#turn.hint('Listing', 'scripts of the game');
    const files = await this.#output(`rg --files -g '*.lua' -g '*.luau'`);
    return files.flatMap((file) => scriptAt(file.replace(/^\.\//, '')) ?? []);
  }

  async search(words: string): Promise<Match[]> {
    await this.#turn.hint('Searching', `"${words}" in game`);
    const lines = await this.#output(`rg -n -i -F ${quote(words)} -g '*.lua' -g '*.luau' .`);
    return lines.flatMap((line) => {
      const [, file = '', number = ''] = /^(?:\.\/)?(.+?\.luau?):(\d+):/.exec(line) ?? [];
      const script = scriptAt(file);
      return script ? [{ script, line: Number(number) }] : [];
    });
  }

  /** The whole text; the hint names the lines that matter when they are given. */
  async read(script: Script, lines?: readonly [number, number]): Promise<string> {
    await this.#turn.hint(lines ? `Reading L${lines[0]}-${lines[1]}` : 'Reading', script.gamePath);
    return this.#text(script);
  }

  /** Writes the whole script. False when that changes nothing. */
  async write(script: Script, content: string): Promise<boolean> {
    const folder = script.file.includes('/') ? script.file.slice(0, script.file.lastIndexOf('/')) : '.';
    const body = content.endsWith('\n') ? content : `${content}\n`;
    return this.#edit(
      script,
      `mkdir -p ${quote(folder)} && cat > ${quote(script.file)} <<'${END_OF_SCRIPT}'\n${body}${END_OF_SCRIPT}`,
    );
  }

  /** Replaces a piece of one line wherever it stands. False when it stands nowhere. */
  async replace(script: Script, from: string, to: string): Promise<boolean> {
    const pattern = from.replace(/[\\/.*[\]^$]/g, '\\$&');
    const replacement = to.replace(/[\\/&]/g, '\\$&');
    return this.#edit(script, `sed -i ${quote(`s/${pattern}/${replacement}/g`)} ${quote(script.file)}`);
  }

  async #edit(script: Script, command: string): Promise<boolean> {
    const turn = this.#turn;
    await turn.hint('Editing', script.gamePath);
    const before = await this.#text(script);
    const { exitCode, stderr } = await turn.shell(command);
    if (exitCode !== 0) throw new Error(`The edit of ${script.gamePath} failed. ${stderr}`.trim());
    const after = await this.#text(script);
    if (after === before) return false;

    turn.actions += 1;
    turn.edits += 1;
    const { gamePath, scriptType } = script;
    const synced = turn.request.projectDir !== '';
    const localPath = join(turn.folder, script.file);
    if (synced) turn.send({ type: 'path_mapping', localPath, gamePath, scriptType });
    turn.send({
      type: 'script_diff',
      path: synced ? script.file : gamePath,
      fileName: script.file.slice(script.file.lastIndexOf('/') + 1),
      scriptType,
      isFileSync: synced,
      ...(synced ? { localPath } : {}),
      originalContent: before,
      editedContent: after,
      diff: diffOf(before, after),
      // The page counts the user's messages from 0 here.
      chatMessageIndex: turn.request.messageIndex - 1,
    });
    return true;
  }

  /** Empty for a script that doesn't exist. */
  async #text({ file }: Script): Promise<string> {
    const path = quote(file);
    return (await this.#turn.shell(`if [ -f ${path} ]; then cat ${path}; fi`)).stdout;
  }

  async #output(command: string): Promise<string[]> {
    const { stdout } = await this.#turn.shell(command);
    return stdout.split('\n').filter((line) => line !== '');
  }
}
