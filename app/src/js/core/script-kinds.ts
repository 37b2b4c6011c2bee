import { markup, type SafeMarkup } from './markup.ts';
import type { ScriptType } from './records.ts';

const SERVER_FILE = /\.server\.luau?$/;
const CLIENT_FILE = /\.client\.luau?$/;

/** Containers of the game that hold scripts, in lower case. */
const SCRIPT_CONTAINERS = [
  'serverscriptservice',
  'serverstorage',
  'starterplayerscripts',
  'startercharacterscripts',
  'startergui',
  'starterpack',
  'replicatedstorage',
  'replicatedfirst',
  'starterplayer',
];

/** A guess for scripts whose kind the chat has no record of. The endings count in the file name only. */
export function inferScriptTypeFromPath(path: string, fileName = ''): ScriptType | 'file' {
  if (!path) return 'file';
  const name = fileName.toLowerCase();
  if (SERVER_FILE.test(name)) return 'Script';
  if (CLIENT_FILE.test(name)) return 'LocalScript';
  const place = path.toLowerCase();
  const isInGame =
    place.startsWith('game.') || SCRIPT_CONTAINERS.some((container) => place.includes(container));
  return isInGame ? 'ModuleScript' : 'file';
}

const SCRIPT = markup`<img class="script-icon" width="16" height="16" src="icons/Script@3x.png" alt="Script">`;
const LOCAL_SCRIPT = markup`<img class="script-icon" width="16" height="16" src="icons/LocalScript@3x.png" alt="LocalScript">`;
const MODULE_SCRIPT = markup`<img class="script-icon" width="16" height="16" src="icons/ModuleScript@3x.png" alt="ModuleScript">`;

/** The icon of the kind; of anything else that of `Script`. */
export function getScriptIcon(scriptType: string): SafeMarkup {
  if (scriptType === 'LocalScript') return LOCAL_SCRIPT;
  return scriptType === 'ModuleScript' ? MODULE_SCRIPT : SCRIPT;
}
