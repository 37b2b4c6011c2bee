/** The user's own Anthropic key, which Claude Code and the local helper get in the form that each of them reads. */
import { readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { isRecord } from '../../src/js/core/outside-values.ts';
import { inOrder } from '../system/in-order.ts';
import { parsePrivateJson } from '../system/private-json.ts';
import { OWNER_ONLY, replaceFile } from '../system/replace-file.ts';
import { readHostSecret, readSecrets, writeHostSecret } from '../system/secrets.ts';
import { whenFree } from '../system/when-free.ts';

const API_KEY_SECRET = 'host:claude-api-key';

/** `plainFile`: where earlier versions of the application kept the key as plain text. */
export function storeApiKey(apiKey: string, plainFile: string): Promise<void> {
  return inOrder(API_KEY_SECRET, async () => {
    const stored = await writeHostSecret(API_KEY_SECRET, apiKey);
    if (!stored.success) throw new Error(stored.error);
    await rm(plainFile, { force: true });
    try {
      await handToClaudeCode(apiKey);
    } catch (error) {
      console.error('Error writing ~/.claude.json:', errorMessage(error));
    }
  });
}

async function handToClaudeCode(apiKey: string): Promise<void> {
  const path = join(homedir(), '.claude.json');
  const text = await readIfPresent(path);
  const settings = text === null ? {} : parsePrivateJson(text);
  if (!isRecord(settings)) throw new Error('The file holds no JSON object');
  const content = JSON.stringify({ ...settings, apiKey }, null, 2);
  await replaceFile(path, content, text === null ? OWNER_ONLY : undefined);
}

async function readIfPresent(path: string): Promise<string | null> {
  try {
    return await whenFree(() => readFile(path, 'utf8'));
  } catch (error) {
    if (isMissingPath(error)) return null;
    throw error;
  }
}

export function readApiKey(plainFile: string): Promise<string | null> {
  return inOrder(API_KEY_SECRET, async () => {
    try {
      const stored = await readHostSecret(API_KEY_SECRET);
      return stored?.trim() || (await adoptPlainKey(plainFile));
    } catch (error) {
      console.error('Error reading saved API key:', errorMessage(error));
      return null;
    }
  });
}

async function adoptPlainKey(plainFile: string): Promise<string | null> {
  const apiKey = (await readIfPresent(plainFile))?.trim();
  if (!apiKey) return null;
  const stored = await writeHostSecret(API_KEY_SECRET, apiKey);
  // Without protected storage the file is the only thing that outlasts this run.
  if (stored.success && (await readSecrets()).persistent) await rm(plainFile);
  return apiKey;
}
