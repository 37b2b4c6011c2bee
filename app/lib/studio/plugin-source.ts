/**
 * The text of the Studio plugin: the statement that gives it the user's account key, and the hashes that tell whether an
 * installed copy is the released one whatever key stands in it.
 */
import { createHash } from 'node:crypto';

const PLUGIN_IDENTIFIER_SETTING = 'Quorvex_Identifier';
const GUARD = `if not plugin:GetSetting("${PLUGIN_IDENTIFIER_SETTING}") then `;
const SETTER = `plugin:SetSetting("${PLUGIN_IDENTIFIER_SETTING}", `;

const LUA_STRING = String.raw`"(?:[^"\\]|\\[\s\S])*"`;
/** The statement in any form that a release may hold, with the white space after it. */
const ANY_STATEMENT = `(?:${literal(GUARD)})?${literal(SETTER)}${LUA_STRING}\\)(?: end)?\\s*`;
/** Exactly what the installer writes, with its one blank. */
const OWN_STATEMENT = `${literal(GUARD + SETTER)}${LUA_STRING}\\) end `;

function literal(text: string): string {
  return text.replace(/[()]/g, '\\$&');
}

function escapeLuaString(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('"', '\\"').replaceAll('\r', '\\r').replaceAll('\n', '\\n');
}

/** A plugin that already holds a key in Studio's settings keeps that one. */
export function injectInitialPluginKey(source: string, apiKey: string): string {
  const key = apiKey.trim();
  if (!key) return source;
  const statement = `${GUARD}${SETTER}"${escapeLuaString(key)}") end `;
  // By a function, since "$&" in a replacement text would mean something else than in the key.
  if (source.includes(SETTER)) return source.replace(new RegExp(ANY_STATEMENT), () => statement);
  const commentEnd = source.startsWith('--[[') ? source.indexOf(']]') : -1;
  const position = commentEnd < 0 ? 0 : commentEnd + 2;
  return source.slice(0, position) + statement + source.slice(position);
}

export function computePluginHash(source: string): string {
  return createHash('sha256').update(source, 'utf8').digest('hex').slice(0, 16);
}

function stripInjectedPluginBootstrap(source: string): string {
  return source.replace(new RegExp(ANY_STATEMENT, 'g'), '');
}

/** The hash that the site names for a release. */
export function computeComparablePluginHash(source: string): string {
  return computePluginHash(stripInjectedPluginBootstrap(source));
}

/**
 * The comparable hash of an installed plugin. Where white space of the release follows the installer's statement, only
 * the removal of exactly that statement gives back the released text.
 */
export function hashInstalledPlugin(source: string, releasedHash?: string): string {
  const exact = computePluginHash(source.replace(new RegExp(OWN_STATEMENT), ''));
  return exact === releasedHash ? exact : computeComparablePluginHash(source);
}
