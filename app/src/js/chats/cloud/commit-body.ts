/** A commit's JSON text as the body of its request, made and compressed in steps that leave the page its turns. */
import type { LongText } from '../../core/contracts/chats.ts';
import { WorkSlices } from '../storage/work-slices.ts';
import { STEP_BYTES, stepsOf } from './long-answer.ts';

const GZIP_ABOVE_CHARS = 64 * 1024;
const MOST_BYTES_PER_CHAR = 3;
/** Escaping so many characters takes about a millisecond. */
const ESCAPE_STEP_CHARS = 256_000;

export interface CommitPayload {
  chat_id: string;
  agent: unknown;
  quorvex_chat_file: { path: string; content: LongText };
  /** The content of the agent's file is escaped already. */
  agent_chat_file: { path: unknown; content: Blob };
}

export interface CommitBody {
  body: Blob;
  isGzip: boolean;
  /** Length of the chat file's text, in UTF-16 units. */
  chatLength: number;
}

type Pieces = Iterable<string | Blob>;

export async function encodePayload(payload: CommitPayload): Promise<CommitBody> {
  const { chat_id, agent, quorvex_chat_file: chat, agent_chat_file: transcript } = payload;
  let chatLength = 0;

  function* json(): Pieces {
    yield JSON.stringify({ chat_id, agent }).slice(0, -1);
    yield `,"quorvex_chat_file":{"path":${JSON.stringify(chat.path)},"content":"`;
    chatLength = 0;
    for (const piece of chat.content()) {
      chatLength += piece.length;
      for (let start = 0; start < piece.length; start += ESCAPE_STEP_CHARS) {
        yield JSON.stringify(piece.slice(start, start + ESCAPE_STEP_CHARS)).slice(1, -1);
      }
    }
    yield `"},"agent_chat_file":{"path":${JSON.stringify(transcript.path ?? null)},"content":"`;
    yield transcript.content;
    yield '"}}';
  }

  // The site takes both forms, so a failure to compress costs nothing but time on the line.
  const compressed = (await isLong(json())) ? await gzip(json()).catch(() => null) : null;
  const body = compressed ?? new Blob([...json()]);
  return { body, isGzip: compressed !== null, chatLength };
}

async function isLong(pieces: Pieces): Promise<boolean> {
  let length = 0;
  for (const piece of pieces) {
    if (piece instanceof Blob && piece.size > MOST_BYTES_PER_CHAR * GZIP_ABOVE_CHARS) return true;
    length += (piece instanceof Blob ? await piece.text() : piece).length;
    if (length > GZIP_ABOVE_CHARS) return true;
  }
  return false;
}

async function gzip(pieces: Pieces): Promise<Blob> {
  const { readable, writable } = new CompressionStream('gzip');
  const write = async (writer = writable.getWriter()) => {
    const slices = new WorkSlices();
    for await (const step of bytesOf(pieces)) {
      await writer.write(step);
      if (slices.isOver) await slices.next();
    }
    await writer.close();
  };
  const [compressed] = await Promise.all([new Response(readable).blob(), write()]);
  return compressed;
}

/** A step lasts until the next is asked for. */
async function* bytesOf(pieces: Pieces): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const encoder = new TextEncoder();
  const buffer = new Uint8Array(STEP_BYTES);
  for (const piece of pieces) {
    if (piece instanceof Blob) {
      yield* stepsOf(piece);
      continue;
    }
    for (let rest = piece; rest; ) {
      const { read, written } = encoder.encodeInto(rest, buffer);
      yield buffer.subarray(0, written);
      rest = rest.slice(read);
    }
  }
}
