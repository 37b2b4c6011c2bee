import type { Shell } from '../command.ts';
import { refuse } from '../results.ts';

/** The options of one command, by their letter or, lacking one, their long name. */
export interface OptionSyntax {
  /** Options that are carried out, or change nothing that a script could depend on; separated by blanks. */
  known: string;
  /** Options that aren't carried out, but only change how an answer looks, and a reader sees that. */
  formal?: string;
  /** Options that take a value, known or not. */
  valued?: string;
  /** Letters by long name. */
  long?: Readonly<Record<string, string>>;
  /** The first operand ends the options. */
  ordered?: boolean;
}

/** Arguments as the GNU tools read them: letters in groups, values attached or next, `--` ends the options. */
export class Options {
  readonly given: { name: string; value: string }[] = [];
  readonly operands: string[] = [];
  /** Unknown options as they are written, without a value. */
  private readonly unknown = new Set<string>();
  private readonly formal = new Set<string>();

  constructor(
    private readonly command: string,
    args: readonly string[],
    syntax: OptionSyntax,
  ) {
    const known = syntax.known.split(' ');
    const formal = syntax.formal?.split(' ') ?? [];
    const valued = syntax.valued?.split(' ') ?? [];
    const add = (name: string, value = '') => {
      this.given.push({ name, value });
      const written = `${name.length > 1 ? '--' : '-'}${name}`;
      if (formal.includes(name)) this.formal.add(written);
      else if (!known.includes(name)) this.unknown.add(written);
    };
    let ended = false;
    for (let index = 0; index < args.length; index++) {
      const argument = args[index] ?? '';
      if (ended || argument === '-' || !argument.startsWith('-')) {
        this.operands.push(argument);
        ended ||= syntax.ordered === true;
      } else if (argument === '--') ended = true;
      else if (argument.startsWith('--')) {
        const [, long = '', value] = /^--([^=]*)(?:=([\s\S]*))?$/.exec(argument) ?? [];
        const name = (syntax.long && Object.hasOwn(syntax.long, long) && syntax.long[long]) || long;
        add(name, value ?? (valued.includes(name) ? args[++index] : ''));
      } else {
        const letters = argument.slice(1).split('');
        const last = letters.findIndex((letter) => valued.includes(letter));
        for (const letter of last < 0 ? letters : letters.slice(0, last)) add(letter);
        if (last >= 0) add(argument.charAt(last + 1), argument.slice(last + 2) || args[++index]);
      }
    }
  }

  has(...names: string[]): boolean {
    return this.given.some(({ name }) => names.includes(name));
  }

  /** Of several values the last one counts. */
  value(name: string): string | undefined {
    return this.values(name).at(-1);
  }

  values(name: string): string[] {
    return this.given.filter((option) => option.name === name).map(({ value }) => value);
  }

  /** Refuses unknown options, for a command that changes files or variables. */
  refuseUnknown(): this {
    const [unknown] = this.unknown;
    return unknown ? refuse(`${this.command} ${unknown}`) : this;
  }

  /** For a command that only answers: an unknown option is left out, and the answer is good for looking at. */
  leaveOutUnknown({ trust }: Shell, decides = trust.outputIsUsed): this {
    const leftOut = [...this.unknown, ...(decides ? this.formal : [])];
    if (leftOut.length > 0) trust.leaveOut(`${this.command} ${leftOut.join(' ')}`, decides);
    return this;
  }
}
