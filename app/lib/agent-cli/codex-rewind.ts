/**
 * Copies of Codex sessions that end after an earlier turn. The Codex CLI keeps each session as a rollout: JSON lines, the
 * first of which names the session's thread.
 */
import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir, readFile, realpath, unlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve, sep } from 'node:path';
import type { CodexThreadCloneResult, Result } from '../../src/js/core/bridge.ts';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { asRecord, isRecord, readTrimmedText } from '../../src/js/core/outside-values.ts';
import { replaceFile } from '../system/replace-file.ts';
import { getCodexHomes } from './codex-homes.ts';

type Fields = Record<string, unknown>;

// --- Where rollouts lie ---------------------------------------------------------------------------------------------

function getSessionsRoots(): string[] {
  return [...new Set([...getCodexHomes(), ...getWindowsHomes()])].map((home) => join(home, 'sessions'));
}

/** Under Linux on Windows the user may also run the CLI of the Windows side. */
function getWindowsHomes(): string[] {
  if (process.platform === 'win32') return [];
  return [join('/mnt/c/Users', process.env.USER?.trim() || basename(homedir()), '.codex')];
}

function isRolloutName(name: string): boolean {
  return name.startsWith('rollout-') && name.endsWith('.jsonl');
}

async function listRolloutFiles(root: string): Promise<string[]> {
  const files: string[] = [];
  const folders = [root];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    // A missing root, or a folder that can't be read, holds nothing to copy.
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(path);
      else if (entry.isFile() && isRolloutName(entry.name)) files.push(path);
    }
  }
  return files;
}

async function findRolloutPathByThreadId(threadId: string): Promise<string> {
  const files = (await Promise.all(getSessionsRoots().map(listRolloutFiles))).flat();
  const isNamed = (path: string) => basename(path).includes(threadId);
  for (const path of [...files.filter(isNamed), ...files.filter((path) => !isNamed(path))]) {
    if ((await readThreadId(path)) === threadId) return path;
  }
  throw new Error(`Could not find Codex rollout for thread ${threadId}`);
}

/** Undefined for what is no rollout, or can't be read. */
async function readThreadId(path: string): Promise<unknown> {
  try {
    return readSessionMeta(parseJsonLine(await readFirstLine(path), 1)).id;
  } catch {
    return undefined;
  }
}

/** Sessions grow to many megabytes, and a search may look into all of them. */
async function readFirstLine(path: string): Promise<string> {
  let text = '';
  for await (const chunk of createReadStream(path, 'utf8')) {
    text += chunk;
    if (chunk.includes('\n')) break;
  }
  return text.split('\n')[0] ?? '';
}

// --- What a copy holds ----------------------------------------------------------------------------------------------

function parseJsonLine(line: string, number: number): Fields {
  try {
    return asRecord(JSON.parse(line));
  } catch (error) {
    throw new Error(`Invalid JSONL line ${number}: ${errorMessage(error)}`);
  }
}

function readSessionMeta({ type, payload }: Fields): Fields {
  if (type === 'session_meta' && isRecord(payload)) return payload;
  throw new Error('Rollout does not start with session metadata');
}

function readRolloutLines(text: string): { lines: string[]; endsWithBreak: boolean } {
  const lines = text.split(/\r?\n/);
  // What follows the last line break is no line.
  const endsWithBreak = lines.at(-1) === '';
  if (endsWithBreak) lines.pop();
  return { lines, endsWithBreak };
}

/**
 * The last line of the first turns, counted from 1. Turns count by their ends; only in a rollout where none has ended, by
 * their beginnings.
 */
function findCutoffLineIndex(lines: readonly string[], turnsToKeep: number): number {
  if (lines.length === 0) throw new Error('Rollout is empty');
  let completed = 0;
  const starts: number[] = [];
  for (const [index, line] of lines.entries()) {
    if (index === 0) continue;
    const { type } = parseJsonLine(line, index + 1);
    if (type === 'turn_context') starts.push(index);
    if (type === 'task_complete' && ++completed === turnsToKeep) return index + 1;
  }

  if (completed > 0) {
    throw new Error(`Rollout only contains ${completed} completed turn(s); cannot keep ${turnsToKeep}`);
  }
  if (starts.length === 0) throw new Error('Could not determine rewind boundary in rollout');
  if (turnsToKeep > starts.length) {
    throw new Error(`Rollout only contains ${starts.length} turn(s); cannot keep ${turnsToKeep}`);
  }
  return starts[turnsToKeep] ?? lines.length;
}

function rewriteSessionMetaLine(line: string, newThreadId: string): string {
  const first = parseJsonLine(line, 1);
  return JSON.stringify({ ...first, payload: { ...readSessionMeta(first), id: newThreadId } });
}

/** The text of a copy that is a thread of its own. */
function cutRollout(text: string, turnsToKeep: number, newThreadId: string): string {
  const { lines, endsWithBreak } = readRolloutLines(text);
  const [first = '', ...others] = lines.slice(0, findCutoffLineIndex(lines, turnsToKeep));
  const copy = [rewriteSessionMetaLine(first, newThreadId), ...others].join('\n');
  return endsWithBreak ? `${copy}\n` : copy;
}

// --- The two operations ---------------------------------------------------------------------------------------------

export async function cloneThreadForRewind(request: unknown): Promise<CodexThreadCloneResult> {
  const { threadId, turnsToKeep } = asRecord(request);
  const sourceId = readTrimmedText(threadId);
  if (!sourceId) throw new Error('Missing Codex thread id');
  const sourceRolloutPath = await findRolloutPathByThreadId(sourceId);
  if (typeof turnsToKeep !== 'number' || !Number.isInteger(turnsToKeep) || turnsToKeep < 1) {
    throw new Error('turnsToKeep must be a positive integer');
  }

  const newThreadId = randomUUID();
  const copy = cutRollout(await readFile(sourceRolloutPath, 'utf8'), turnsToKeep, newThreadId);
  const roots = getSessionsRoots();
  const root = roots.find((folder) => isInside(folder, sourceRolloutPath)) ?? roots[0] ?? '';
  const { day, time } = formatDateParts(new Date());
  const name = `rollout-${day.join('-')}T${time.join('-')}-${newThreadId}.jsonl`;
  const rolloutPath = join(root, ...day, name);
  await replaceFile(rolloutPath, copy);
  return { success: true, threadId: newThreadId, rolloutPath, sourceRolloutPath, turnsKept: turnsToKeep };
}

/** In local time, as the CLI itself names its files. */
function formatDateParts(date: Date): { day: string[]; time: string[] } {
  const pad = (value: number, length = 2) => String(value).padStart(length, '0');
  return {
    day: [pad(date.getFullYear(), 4), pad(date.getMonth() + 1), pad(date.getDate())],
    time: [date.getHours(), date.getMinutes(), date.getSeconds()].map((value) => pad(value)),
  };
}

function isInside(folder: string, path: string): boolean {
  return path.startsWith(folder + sep);
}

export async function deleteClonedRollout(path: unknown): Promise<Result<{ notFound?: true }>> {
  const wanted = readTrimmedText(path);
  if (!wanted) throw new Error('Missing rollout path');
  const file = resolve(wanted);
  const roots = getSessionsRoots().map((root) => resolve(root));
  const refusal = new Error('Only Codex rollouts can be deleted');
  if (!isRolloutName(basename(file)) || !roots.some((root) => isInside(root, file))) throw refusal;
  try {
    // A link on the way may lead out of the sessions.
    const folder = await realpath(dirname(file));
    const realRoots = await Promise.all(roots.map((root) => realpath(root).catch(() => root)));
    if (!realRoots.some((root) => isInside(root, join(folder, basename(file))))) throw refusal;
    await unlink(file);
    return { success: true };
  } catch (error) {
    if (isMissingPath(error)) return { success: true, notFound: true };
    throw error;
  }
}
