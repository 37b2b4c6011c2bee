/** What the editor's form holds, and the record that it stands for. */
import { readText } from '../../core/outside-values.ts';
import { readMcpServer } from './mcp-servers-settings.ts';
import {
  formatCommandLine,
  formatKeyValueLines,
  parseCommandLine,
  parseKeyValueLines,
  type Separator,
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
  /** The secrets by the preset's required keys. */
  secrets: Readonly<Record<string, string>>;
  /** Environment entries or headers of several lines. The boxes take one line for each, so these stay out of them. */
  longEntries: TextMap;
}

export interface EditSubject {
  /** The server that saving replaces. */
  original?: CustomServer;
  preset?: McpPreset;
}

type TextMap = Readonly<Record<string, string>>;

const BLANK: ServerDraft = {
  name: '',
  type: 'stdio',
  commandLine: '',
  env: '',
  url: '',
  headers: '',
  secrets: {},
  longEntries: {},
};

type TypedTexts = Omit<ServerDraft, 'secrets' | 'longEntries'>;

export const typedTextsOf = ({ secrets: _, longEntries: __, ...texts }: ServerDraft): TypedTexts => texts;

export function readTypedTexts(stored: Record<string, unknown>): TypedTexts {
  return {
    name: readText(stored.name),
    type: stored.type === 'http' ? 'http' : 'stdio',
    commandLine: readText(stored.commandLine),
    env: readText(stored.env),
    url: readText(stored.url),
    headers: readText(stored.headers),
  };
}

/** A field of one line drops line breaks; the draft holds what it will show. */
const inField = (text: string) => text.replace(/[\r\n]+/g, ' ');

const isLong = (value: string) => /[\r\n]/.test(value.trim());

const filterEntries = (map: TextMap | undefined, isWanted: (value: string) => boolean): TextMap =>
  Object.fromEntries(Object.entries(map ?? {}).filter(([, value]) => isWanted(value)));

/** The text of a box: blanks around a value don't show. */
function linesOf(map: TextMap | undefined, separator: Separator): string {
  const short = Object.entries(filterEntries(map, (value) => !isLong(value)));
  return formatKeyValueLines(
    Object.fromEntries(short.map(([name, value]) => [name, value.trim()])),
    separator,
  );
}

export function draftOf({ original, preset }: EditSubject): ServerDraft {
  const server = original ?? preset?.server;
  if (!server) return { ...BLANK };
  const draft = { ...BLANK, name: server.name, type: server.type };
  if (server.type === 'http') {
    const { url, headers } = server;
    return { ...draft, url, headers: linesOf(headers, ':'), longEntries: filterEntries(headers, isLong) };
  }
  return {
    ...draft,
    commandLine: inField(formatCommandLine(server.command, server.args)),
    env: linesOf(server.env, '='),
    longEntries: filterEntries(server.env, isLong),
  };
}

// The fields lose line breaks and the blanks around values, so what still stands there as it was shown keeps the record's own value.

/** Of words that look alike, each is taken in its turn. */
function readWords(line: string, own: readonly string[]): string[] {
  const words = parseCommandLine(line);
  return words.map((word, place) => {
    const alike = own.filter((value) => parseCommandLine(inField(formatCommandLine(value, [])))[0] === word);
    const before = words.slice(0, place).filter((other) => other === word).length;
    return alike[before] ?? alike.at(-1) ?? word;
  });
}

function readEntries(text: string, separator: Separator, own: TextMap = {}): TextMap {
  const short = Object.entries(filterEntries(own, (value) => !isLong(value)));
  const shown = new Map(short.map((entry) => [linesOf(Object.fromEntries([entry]), separator), entry]));
  const entries = text.split('\n').flatMap((line) => {
    const unchanged = shown.get(line);
    return unchanged ? [unchanged] : Object.entries(parseKeyValueLines(line, separator));
  });
  return Object.fromEntries(entries);
}

/** The first line that a box can't take: mostly one of a value that was pasted with several. */
function strayLine({ type, env, headers }: ServerDraft): string | undefined {
  const [text, separator] = type === 'http' ? ([headers, ':'] as const) : ([env, '='] as const);
  const isEntry = (line: string) => Object.keys(parseKeyValueLines(line, separator)).length > 0;
  return text.split('\n').find((line) => line.trim() && !line.trim().startsWith('#') && !isEntry(line));
}

function typedFields(draft: ServerDraft, { original }: EditSubject): object {
  const long = original?.type === draft.type ? draft.longEntries : {};
  if (draft.type === 'http') {
    const own = original?.type === 'http' ? original.headers : undefined;
    return { url: draft.url, headers: { ...long, ...readEntries(draft.headers, ':', own) } };
  }
  const own = original?.type === 'stdio' ? original : null;
  const [command, ...args] = readWords(draft.commandLine, own ? [own.command, ...own.args] : []);
  const secrets = Object.entries(draft.secrets)
    .map(([key, value]) => [key, value.trim()])
    .filter(([, value]) => value);
  const env = { ...long, ...readEntries(draft.env, '=', own?.env), ...Object.fromEntries(secrets) };
  return { command, args, env };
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
  const stray = strayLine(draft);
  const example = type === 'http' ? 'Name: value' : 'KEY=value';
  if (stray) return { error: `"${stray.trim()}" has no name. Each entry is one line, like ${example}.` };
  // The form for an address has no field for the key, and its record no environment.
  const required = type === 'stdio' ? subject.preset?.requiredEnv : [];
  const missing = required?.find(({ key }) => !('env' in server && server.env?.[key]));
  return missing ? { error: `Add your ${missing.label}.` } : { servers: [server] };
}
