import { expect, test } from 'vitest';
import { readEvents } from './event-stream.ts';

async function eventsOf(text: string, chunkSize: number) {
  const bytes = new TextEncoder().encode(text);
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      for (let at = 0; at < bytes.length; at += chunkSize)
        controller.enqueue(bytes.slice(at, at + chunkSize));
      controller.close();
    },
  });
  const events = [];
  for await (const event of readEvents(body)) events.push(event);
  return events;
}

test.each([1, 7, 1000])('events in chunks of %i bytes', async (chunkSize) => {
  const text =
    ': comment\r\nevent: progress\r\ndata:   {"é": 1}\r\ndata: two\r\ndata\r\n\r\n\n \n\nevent: done\n\ndata: last';
  expect(await eventsOf(text, chunkSize)).toEqual([
    { type: 'progress', data: '{"é": 1}\ntwo' },
    { type: 'done', data: '' },
    { type: 'message', data: 'last' },
  ]);
});
