import { afterEach, expect, test, vi } from 'vitest';
import type { ReplyItem, TimelineItem, UserItem } from '../../core/records.ts';
import { createTestChat, createTestHub } from '../../testing/test-hub.ts';
import { findLatestManagedCreditsTurn, ManagedCostRepair } from './managed-cost-repair.ts';

const base = { id: 'x', timestamp: 1, content: 'text' };
const prompt: UserItem = { ...base, type: 'user' };
const steer: UserItem = { ...prompt, bubbleVariant: 'steer' };
const reply = (fields: Partial<ReplyItem> = {}): ReplyItem => ({ ...base, type: 'assistant', ...fields });

afterEach(() => {
  vi.unstubAllGlobals();
});

test.each<[string, TimelineItem[], unknown]>([
  ['a steer belongs to its turn', [prompt, steer, reply({ useQuorvexCredits: true, actionCost: 2 })], [1, 2]],
  [
    'later turns on the own subscription don’t count',
    [
      prompt,
      reply({ actionCostLabel: 'Quorvex Credits ', actionCount: 3 }),
      prompt,
      reply({ actionCost: 9 }),
    ],
    [1, 3],
  ],
  [
    'steers count in the index',
    [prompt, steer, prompt, reply({ useQuorvexCredits: true, actionCost: 1 })],
    [3, 1],
  ],
  ['no cost, no turn', [prompt, reply({ useQuorvexCredits: true })], null],
])('%s', (_, timeline, expected) => {
  const turn = findLatestManagedCreditsTurn({ timeline });
  expect(turn && [turn.messageIndex, turn.storedCost]).toEqual(expected);
});

test.each([
  [3.5, 1.5],
  [2, null],
  [2.000_000_5, null],
  ['3.5', null],
])('a charge of %s over a shown cost of 2 adds %s', async (credits_charged, added) => {
  const chat = createTestChat({
    id: 'a:b',
    timeline: [prompt, reply({ useQuorvexCredits: true, actionCost: 2 })],
  });
  const hub = createTestHub({ chats: [chat] });
  const costs: number[] = [];
  hub.messageRenderer.addCompletedTurnActionCost = (_chatId, _index, delta) => costs.push(delta) > 0;
  const request = vi.fn<typeof fetch>(async () => Response.json({ credits_charged }));
  vi.stubGlobal('fetch', request);
  const repair = new ManagedCostRepair(hub);
  const [answer] = await Promise.all([
    repair.repairLatestManagedCreditsTurn(chat),
    repair.repairLatestManagedCreditsTurn(chat),
  ]);
  expect(answer).toBe(added !== null);
  expect(costs).toEqual(added === null ? [] : [added]);
  expect(request).toHaveBeenCalledOnce();
  expect(request.mock.calls[0]?.[0]).toContain('?turn_id=a%3Ab%3A1');
});

test.each([
  ['a turn of long ago is asked about once', 1, 2, 1],
  ['a turn that has just ended may still be charged', Date.now(), 2, 2],
  ['a turn that the site doesn’t know yet stays open', 1, 0, 2],
])('%s', async (_, timestamp, credits_charged, requests) => {
  const closing = reply({ useQuorvexCredits: true, actionCost: 2, timestamp });
  const chat = createTestChat({ timeline: [prompt, closing] });
  const request = vi.fn<typeof fetch>(async () => Response.json({ credits_charged }));
  vi.stubGlobal('fetch', request);
  const repair = new ManagedCostRepair(createTestHub({ chats: [chat] }));
  await repair.repairLatestManagedCreditsTurn(chat);
  await repair.repairLatestManagedCreditsTurn(chat);
  expect(request).toHaveBeenCalledTimes(requests);
  closing.actionCost = 3;
  await repair.repairLatestManagedCreditsTurn(chat);
  expect(request, 'another cost is another turn').toHaveBeenCalledTimes(requests + 1);
});
