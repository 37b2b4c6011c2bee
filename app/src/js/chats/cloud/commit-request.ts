/** One commit on its way to the site: its two files, its body, and what the answer means. */
import type { ChatCommitDescriptor, LongText } from '../../core/contracts/chats.ts';
import { parseJson, readNumber, readRecord, readText } from '../../core/outside-values.ts';
import { type JsonBytes, JsonWriter, toBlob } from '../storage/json-writer.ts';
import { WorkSlices } from '../storage/work-slices.ts';
import type { ChatSyncFileAdapter } from './chat-sync-file-adapter.ts';
import { LOG_TAG } from './pending-commits.ts';

const MAX_AGENT_TRANSCRIPT_BYTES = 48 * 1024 * 1024;
const GZIP_ABOVE_CHARS = 64 * 1024;
/** Escaping so many characters takes about a millisecond. */
const ESCAPE_STEP_CHARS = 256_000;
/** Long enough for the largest commit on a slow line. */
const POST_TIMEOUT_MS = 10 * 60_000;
const NO_JSON = Symbol('no JSON');

export class CommitError extends Error {
  constructor(
    message: string,
    readonly code: string,
    readonly status: number | null = null,
  ) {
    super(message);
  }

  get isPermanent(): boolean {
    return this.code === 'SYNC_TRANSCRIPT_TOO_LARGE';
  }
}

interface CommitFile {
  path: unknown;
  content: LongText;
}

export interface CommitPayload {
  chat_id: string;
  agent: unknown;
  quorvex_chat_file: CommitFile;
  agent_chat_file: CommitFile;
}

export interface CommitBody {
  body: Blob;
  isGzip: boolean;
}

export async function buildPayload(
  descriptor: ChatCommitDescriptor,
  files?: ChatSyncFileAdapter,
): Promise<CommitPayload> {
  if (!files)
    throw new CommitError('Chat sync file adapter is not configured', 'SYNC_FILE_ADAPTER_UNAVAILABLE');
  const { chatId, quorvex_chat_file } = descriptor;
  const { agent, path, filePath } = await resolveTranscript(descriptor, files);
  const read = await files.readFile(filePath);
  if (!read.success) throw new CommitError(read.error || 'Failed to read chat sync file', read.code);
  if (!read.content) throw new CommitError('Failed to read chat sync file', 'SYNC_FILE_READ_FAILED');
  const length = quorvex_chat_file.content.reduce((sum, piece) => sum + piece.length, 0);
  console.log(
    `${LOG_TAG} Uploading chat ${chatId}: quorvex=${length}B agent=${readNumber(read.sizeBytes) ?? 0}B`,
  );
  return { chat_id: chatId, agent, quorvex_chat_file, agent_chat_file: { path, content: read.content } };
}

async function resolveTranscript(descriptor: ChatCommitDescriptor, files: ChatSyncFileAdapter) {
  const resolved = await files.resolveFiles(descriptor);
  if (!resolved.success)
    throw new CommitError(resolved.error || 'Failed to resolve chat sync files', resolved.code);
  const file = readRecord(resolved.agent_chat_file);
  if (!file) throw new CommitError('Failed to resolve chat sync files', 'SYNC_FILE_RESOLVE_FAILED');
  const size = readNumber(file.sizeBytes) ?? 0;
  if (size > MAX_AGENT_TRANSCRIPT_BYTES) {
    const message = `Transcript is ${size} bytes; over the ${MAX_AGENT_TRANSCRIPT_BYTES} byte sync limit`;
    throw new CommitError(message, 'SYNC_TRANSCRIPT_TOO_LARGE');
  }
  return { agent: resolved.agent, path: file.path, filePath: readText(file.filePath) };
}

/** The payload's JSON text, made and compressed in steps that leave the page its turns. */
export async function encodePayload({ chat_id, agent, ...files }: CommitPayload): Promise<CommitBody> {
  const writer = new JsonWriter(new WorkSlices());
  await writer.add(JSON.stringify({ chat_id, agent }).slice(0, -1));
  for (const [name, { path, content }] of Object.entries(files)) {
    await writer.add(`,"${name}":{"path":${JSON.stringify(path ?? null)},"content":"`);
    for (const piece of content) {
      for (let start = 0; start < piece.length; start += ESCAPE_STEP_CHARS) {
        await writer.add(JSON.stringify(piece.slice(start, start + ESCAPE_STEP_CHARS)).slice(1, -1));
      }
    }
    await writer.add('"}');
  }
  await writer.add('}');
  const json = writer.finish();
  // The site takes both forms, so a failure to compress costs nothing but time on the line.
  const compressed = writer.length > GZIP_ABOVE_CHARS ? await gzip(json).catch(() => null) : null;
  return { body: compressed ?? (await toBlob(json)), isGzip: compressed !== null };
}

/** The browser compresses on the page's thread, as much at once as it is given. */
async function gzip(json: JsonBytes): Promise<Blob> {
  const slices = new WorkSlices();
  const segments = json.values();
  const source = new ReadableStream<BufferSource>({
    async pull(stream) {
      if (slices.isOver) await slices.next();
      const { done, value } = segments.next();
      if (done) stream.close();
      else stream.enqueue(value);
    },
  });
  return new Response(source.pipeThrough(new CompressionStream('gzip'))).blob();
}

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
  const answer = parseJson((await response.text()) || '{}', NO_JSON);
  if (answer === NO_JSON)
    throw new CommitError('Invalid endpoint JSON response', 'INVALID_ENDPOINT_JSON', status);
  if (ok) return;
  const message = readText(readRecord(answer)?.error) || `Server error: ${status}`;
  throw new CommitError(message, status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR', status);
}
