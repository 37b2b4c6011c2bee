/** What the editor's form holds, and the record that it stands for. */
import { readMcpServer } from './mcp-servers-settings.ts';
import {
  formatCommandLine,
  formatKeyValueLines,
  parseCommandLine,
  parseKeyValueLines,
  type ServersOrError,
} from './parsers.ts';
import type { CustomServer, McpPreset } from './presets.ts';

export interface ServerDraft {
  name: string;
  type: CustomServer['type'];
  commandLine: string;
  env: string;
  url: string;
  headers: string;
  /** By the preset's required keys. */
  secrets: Readonly<Record<string, string>>;
}

export interface EditSubject {
  /** The server that saving replaces. */
  original?: CustomServer;
  preset?: McpPreset;
}

type Entry = [name: string, value: string];

const BLANK: ServerDraft = {
  name: '',
  type: 'stdio',
  commandLine: '',
  env: '',
  url: '',
  headers: '',
  secrets: {},
};

/** A field of one line drops line breaks and a box turns them into line feeds; the draft holds what they will show. */
const inField = (text: string) => text.replace(/[\r\n]+/g, ' ');
const inBox = (text: string) => text.replace(/\r\n?/g, '\n');

export function draftOf({ original, preset }: EditSubject): ServerDraft {
  const server = original ?? preset?.server;
  if (!server) return { ...BLANK };
  const draft = { ...BLANK, name: server.name, type: server.type };
  if (server.type === 'http') {
    return { ...draft, url: server.url, headers: inBox(formatKeyValueLines(server.headers, ':')) };
  }
  return {
    ...draft,
    commandLine: inField(formatCommandLine(server.command, server.args)),
    env: inBox(formatKeyValueLines(server.env, '=')),
  };
}

// The formatters lose double quotes and line breaks, so what still stands there as it was shown keeps the record's own value.

/** Of words that look alike, each is taken in its turn. */
function readWords(line: string, own: readonly string[]): string[] {
  const words = parseCommandLine(line);
  return words.map((word, place) => {
    const alike = own.filter((value) => parseCommandLine(inField(formatCommandLine(value, [])))[0] === word);
    const before = words.slice(0, place).filter((other) => other === word).length;
    return alike[before] ?? alike.at(-1) ?? word;
  });
}

/** A value may also stand under another name. */
function readEntries(
  text: string,
  separator: '=' | ':',
  own: Readonly<Record<string, string>> = {},
): Record<string, string> {
  const entries: Entry[] = [];
  const kept = Object.entries(own);
  // A key of several lines often ends with a line break, on whose empty line the next entry may be typed.
  const shown = ([name, value]: Entry) =>
    `${inBox(formatKeyValueLines({ [name]: value }, separator))}\n`.replace(/(?<=\n.+)\n+$/, '\n');
  let rest = `${text}\n`;
  const isNext = (entry: Entry) => rest.startsWith(shown(entry));
  while (rest) {
    const line = rest.slice(0, rest.indexOf('\n') + 1);
    const [typed] = Object.entries(parseKeyValueLines(line, separator));
    const renamed = typed ? kept.map(([, value]): Entry => [typed[0], value]).filter(isNext) : [];
    const [longest] = renamed.sort((a, b) => b[1].length - a[1].length);
    const entry = kept.find(isNext) ?? longest ?? typed;
    if (entry) entries.push(entry);
    rest = rest.slice(entry && isNext(entry) ? shown(entry).length : line.length);
  }
  return Object.fromEntries(entries);
}

function typedFields(draft: ServerDraft, { original }: EditSubject): object {
  if (draft.type === 'http') {
    const own = original?.type === 'http' ? original.headers : undefined;
    return { url: draft.url, headers: readEntries(draft.headers, ':', own) };
  }
  const own = original?.type === 'stdio' ? original : null;
  const [command, ...args] = readWords(draft.commandLine, own ? [own.command, ...own.args] : []);
  const secrets = Object.entries(draft.secrets)
    .map(([key, value]) => [key, value.trim()])
    .filter(([, value]) => value);
  return { command, args, env: { ...readEntries(draft.env, '=', own?.env), ...Object.fromEntries(secrets) } };
}

export function buildServer(draft: ServerDraft, subject: EditSubject): ServersOrError {
  const { name, type } = draft;
  const server = readMcpServer({
    name,
    type,
    enabled: subject.original?.enabled,
    ...typedFields(draft, subject),
  });
  if (!server)
    return { error: type === 'http' ? 'Add a name and an http(s) URL.' : 'Add a name and a command.' };
  // The form for an address has no field for the key, and its record no environment.
  const required = type === 'stdio' ? subject.preset?.requiredEnv : [];
  const missing = required?.find(({ key }) => !('env' in server && server.env?.[key]));
  return missing ? { error: `Add your ${missing.label}.` } : { servers: [server] };
}
