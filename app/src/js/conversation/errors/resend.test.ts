import { expect, test } from 'vitest';
import type { Chat, TimelineItem, UserItem } from '../../core/records.ts';
import { createTestChat } from '../../testing/test-hub.ts';
import { promptToResend } from './resend.ts';

const image = { mime_type: 'image/png', data: 'AA==' };
const prompt: UserItem = { type: 'user', id: 'u', timestamp: 1, content: 'add a door', images: [image] };
const reply = { type: 'assistant', id: 'a', timestamp: 2, content: 'Half a door' } as const;
const failure = { type: 'error', id: 'e', timestamp: 3, content: 'Lost' } as const;

const thread: Partial<Chat> = { codexThreadId: 't', hasHistory: true };
const stored = { content: 'add a door', images: [image] };

test.each<[string, Partial<Chat>, TimelineItem[], unknown]>([
  [
    'a thread that began to answer goes on',
    thread,
    [prompt, reply, failure],
    { content: 'Continue', images: [] },
  ],
  ['one that didn’t gets the prompt again', thread, [reply, prompt, failure], stored],
  ['so does a chat without a thread', { hasHistory: true }, [prompt, reply], stored],
  ['a picture alone is a prompt', {}, [{ ...prompt, content: '' }], { content: '', images: [image] }],
  ['nothing was asked', thread, [reply], null],
])('%s', (_, session, timeline, expected) => {
  expect(promptToResend(createTestChat({ ...session, timeline }))).toEqual(expected);
});
