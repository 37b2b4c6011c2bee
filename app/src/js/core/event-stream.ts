/** The helper's long jobs report over server-sent events. */
export interface StreamEvent {
  type: string;
  /** Lines joined with line feeds; empty when the event has none. */
  data: string;
}

/** Each event as soon as its blank line has come; rejects when the connection breaks. */
export async function* readEvents(body: ReadableStream<Uint8Array>): AsyncGenerator<StreamEvent> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let pending = '';
  for (let ended = false; !ended; ) {
    const { done, value } = await reader.read();
    ended = done;
    pending += decoder.decode(value, { stream: !done }).replaceAll('\r', '');
    const blocks = pending.split('\n\n');
    // The last one may go on with the next chunk.
    pending = ended ? '' : (blocks.pop() ?? '');
    yield* blocks.filter((block) => block.trim()).map(parseEvent);
  }
}

function parseEvent(block: string): StreamEvent {
  const lines = block.split('\n');
  const valuesOf = (field: string) =>
    lines.filter((line) => line.startsWith(field)).map((line) => line.slice(field.length).trimStart());
  return { type: valuesOf('event:').at(-1)?.trimEnd() || 'message', data: valuesOf('data:').join('\n') };
}
