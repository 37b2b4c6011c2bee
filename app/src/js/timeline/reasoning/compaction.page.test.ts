import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InboundFrame } from '../../protocol/frames.ts';
import { ChatPage } from '../../testing/chat-page.ts';

let page: ChatPage;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, 'log').mockImplementation(() => {});
  page = new ChatPage();
  page.hub.messageRenderer.render();
});

afterEach(() => {
  page.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function receive(type: InboundFrame['type'], content: object = {}): void {
  vi.advanceTimersByTime(10_000);
  const stamp = page.hub.messageSender.getInFlightOp('a')?.clientSentAtMs;
  page.receive(page.a, type, { content, client_sent_at_ms: stamp });
}

function finishTurn(): void {
  page.hub.messageSender.sendContentToChat('Build a door', page.a);
  receive('working_hint', { label: 'Editing', detail: 'game.Door' });
  receive('agent_text', { text: 'Built' });
  receive('done');
  vi.advanceTimersByTime(100);
}

const folds = () =>
  page.all('.turn-work').map((fold) => [fold.textContent, fold.classList.contains('expanded')]);

test('the turn before a compaction stays folded, and keeps its own time', () => {
  finishTurn();
  const folded = [['Worked for 20s', false]];
  page.hub.messageRenderer.render();
  expect(folds()).toEqual(folded);
  page.hub.messageSender.sendContentToChat('/compact', page.a);
  page.hub.messageRenderer.render();
  expect([folds(), page.texts('.compaction-title')]).toEqual([folded, ['Compacting conversation history']]);
  receive('done');
  expect([folds(), page.texts('.compaction-title')]).toEqual([folded, ['Compacted conversation history']]);
});

test('what comes after the end of a turn adds no time to it, and no compaction that never ends', () => {
  finishTurn();
  receive('script_save_notice', { state: 'saved', text: 'Saved' });
  receive('working_hint', { label: 'Compacting', detail: 'conversation…' });
  page.hub.messageRenderer.render();
  expect([folds(), page.texts('.compaction-title')]).toEqual([[['Worked for 20s', false]], []]);
});

test('a compaction that the closing of the window has cut off did not finish, also beside a later one', () => {
  finishTurn();
  page.hub.messageSender.sendContentToChat('/compact', page.a);
  // As the next start reads it from its file.
  page.a.timeline = structuredClone(page.a.timeline);
  page.hub.messageSender.settleInFlightOp('a', null);
  page.hub.stopProcessingChat('a');
  page.hub.processingStartedAt.delete('a');
  page.hub.messageRenderer.render();
  expect(page.texts('.compaction-title')).toEqual(['Compaction did not finish']);
  page.hub.finalizeCompactionInChat('a', false);
  expect(page.texts('.compaction-title')).toEqual(['Compaction did not finish']);
  expect(page.all('.status-active')).toEqual([]);
  page.hub.messageSender.sendContentToChat('/compact', page.a);
  receive('done');
  expect(page.texts('.compaction-title')).toEqual([
    'Compaction did not finish',
    'Compacted conversation history',
  ]);
});
