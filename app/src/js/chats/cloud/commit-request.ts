/** One commit on its way to the site: its two files, its body, and what the answer means. */
import type { ChatCommitDescriptor } from '../../core/contracts/chats.ts';
import { parseJson, readRecord, readText, toFiniteNumber } from '../../core/outside-values.ts';
import type { ChatSyncFileAdapter } from './chat-sync-file-adapter.ts';
import { type CommitBody, encodePayload } from './commit-body.ts';
import { LOG_TAG } from './pending-commits.ts';

/**
 * 50,331,648 bytes, compared with the size the helper reports, before the transcript is read.
 */
const MAX_AGENT_TRANSCRIPT_BYTES = 48 * 1024 * 1024;
/** Long enough for the largest commit on a slow line. */
const POST_TIMEOUT_MS = 10 * 60_000;
/**
 * A value that no JSON text can yield, so an answer of plain null isn't taken for a failure to
 * parse.
 */
const NO_JSON = Symbol('no JSON');

/**
 * The status stays null when the failure came before the site answered. The commit service reads
 * it to tell a refused key from other failures.
 */
export class CommitError extends Error {
  constructor(
    message: string,
    readonly code: string,
    readonly status: number | null = null,
  ) {
    super(message);
  }

  /**
   * A permanent error makes the commit service drop the commit at once instead of trying up to its
   * limit.
   */
  get isPermanent(): boolean {
    return this.code === 'SYNC_TRANSCRIPT_TOO_LARGE';
  }
}

/**
 * Asks the helper where the transcript is, then reads it, then encodes both files into one body.
 * Each failed step throws a CommitError with the helper's code, or one of its own.
 */
export async function buildCommitBody(
  descriptor: ChatCommitDescriptor,
  files?: ChatSyncFileAdapter,
): Promise<CommitBody> {
  if (!files)
    throw new CommitError('Chat sync file adapter is not configured', 'SYNC_FILE_ADAPTER_UNAVAILABLE');
  const { chatId, quorvex_chat_file } = descriptor;
  const { agent, path, filePath } = await resolveTranscript(descriptor, files);
  const read = await files.readFile(filePath);
  if (!read.success) throw new CommitError(read.error || 'Failed to read chat sync file', read.code);
  if (!read.content) throw new CommitError('Failed to read chat sync file', 'SYNC_FILE_READ_FAILED');
  const agent_chat_file = { path, content: read.content };
  const body = await encodePayload({ chat_id: chatId, agent, quorvex_chat_file, agent_chat_file });
  console.log(
    `${LOG_TAG} Uploading chat ${chatId}: quorvex=${body.chatLength}B agent=${toFiniteNumber(read.sizeBytes) ?? 0}B`,
  );
  return body;
}

async function resolveTranscript(descriptor: ChatCommitDescriptor, files: ChatSyncFileAdapter) {
  const resolved = await files.resolveFiles(descriptor);
  if (!resolved.success)
    throw new CommitError(resolved.error || 'Failed to resolve chat sync files', resolved.code);
  const file = readRecord(resolved.agent_chat_file);
  if (!file) throw new CommitError('Failed to resolve chat sync files', 'SYNC_FILE_RESOLVE_FAILED');
  // A missing size counts as 0 and so passes the limit.
  const size = toFiniteNumber(file.sizeBytes) ?? 0;
  if (size > MAX_AGENT_TRANSCRIPT_BYTES) {
    const message = `Transcript is ${size} bytes; over the ${MAX_AGENT_TRANSCRIPT_BYTES} byte sync limit`;
    throw new CommitError(message, 'SYNC_TRANSCRIPT_TOO_LARGE');
  }
  return { agent: resolved.agent, path: file.path, filePath: readText(file.filePath) };
}

/**
 * Returns only when the status is a success and the answer is JSON or empty. Otherwise it throws.
 */
export async function postCommit(
  siteUrl: string,
  apiKey: string,
  { body, isGzip }: CommitBody,
): Promise<void> {
  const response = await fetch(`${siteUrl}/api/chat-sync/commit`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${apiKey}`,
      ...(isGzip && { 'Content-Encoding': 'gzip' }),
    },
    body,
    signal: AbortSignal.timeout(POST_TIMEOUT_MS),
  });
  const { ok, status } = response;
  // An empty answer is read as {}, so a success without a body still counts.
  const answer = parseJson((await response.text()) || '{}', NO_JSON);
  // Tested before the status, so a web page sent with a 200 isn't taken for a stored commit. The
  // error keeps the status, so a 401 without JSON still marks the key as refused.
  if (answer === NO_JSON)
    throw new CommitError('Invalid endpoint JSON response', 'INVALID_ENDPOINT_JSON', status);
  if (ok) return;
  const message = readText(readRecord(answer)?.error) || `Server error: ${status}`;
  throw new CommitError(message, status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR', status);
}
