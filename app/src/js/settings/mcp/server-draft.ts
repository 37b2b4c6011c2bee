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
export function draftOf({ original, preset }: EditSubject): ServerDraft {
  const server = original ?? preset?.server;
  if (!server) return { ...BLANK };
  const draft = { ...BLANK, name: server.name, type: server.type };
  const inBox = (text: string) => text.replace(/\r\n?/g, '\n');
  if (server.type === 'http') {
    return { ...draft, url: server.url, headers: inBox(formatKeyValueLines(server.headers, ':')) };
  }
  return {
    ...draft,
    commandLine: formatCommandLine(server.command, server.args).replace(/[\r\n]+/g, ' '),
    env: inBox(formatKeyValueLines(server.env, '=')),
  };
}

/** The formatters lose double quotes and line breaks, so a box that wasn't changed keeps the record's own values. */
function typedFields(draft: ServerDraft, subject: EditSubject): object {
  const { original } = subject;
  const shown = draftOf(subject);
  if (draft.type === 'http') {
    const isKept = original?.type === 'http' && draft.headers === shown.headers;
    return { url: draft.url, headers: isKept ? original.headers : parseKeyValueLines(draft.headers, ':') };
  }
  const own = original?.type === 'stdio' ? original : null;
  const [command, ...args] =
    own && draft.commandLine === shown.commandLine
      ? [own.command, ...own.args]
      : parseCommandLine(draft.commandLine);
  const env = own && draft.env === shown.env ? own.env : parseKeyValueLines(draft.env, '=');
  const secrets = Object.entries(draft.secrets)
    .map(([key, value]) => [key, value.trim()])
    .filter(([, value]) => value);
  return { command, args, env: { ...env, ...Object.fromEntries(secrets) } };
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
