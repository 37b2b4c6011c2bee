/**
 * A page that changes its chats and saves them without end, until it is killed. It reports what it found at its start,
 * and after each save what is surely stored. A chat's item number n holds the text "n", then padding.
 */
import { testChat } from '../app/src/js/testing/storage-kit.ts';
import { StorePage } from './store-page.ts';

export interface StoreReport {
  kind: 'found' | 'saved';
  /** Number of items by chat; -1 when they aren't the ones that were written. */
  chats: Record<string, number>;
}

const PADDING = ' '.repeat(20_000);

const { QUORVEX_USERDATA: userData = '', PORT, SEED } = process.env;
const page = await StorePage.open({ userData, helperPort: Number(PORT) });

function report(kind: StoreReport['kind'], chats: StoreReport['chats']): void {
  process.send?.({ kind, chats } satisfies StoreReport);
}

function countItems(): StoreReport['chats'] {
  const chats = page.projects.flatMap((project) => project.chats);
  return Object.fromEntries(
    chats.map(({ id, timeline }) => {
      const isWhole = timeline?.every(
        (item, index) => 'content' in item && item.content.trim() === String(index),
      );
      return [id, isWhole ? (timeline?.length ?? -1) : -1];
    }),
  );
}

for (const id of Object.keys(countItems())) await page.chat(id);
report('found', countItems());

for (let round = 0; ; round += 1) {
  const chats = page.projects.flatMap((project) => project.chats);
  if (round % 4 === 0) page.store.addChat('default', testChat(`chat-${SEED}-${round}`, 0));
  const oldest = chats.at(-1);
  if (chats.length > 6 && oldest) page.store.removeChat(oldest.id);
  for (const chat of chats.filter((_, index) => (index + round) % 3 === 0)) {
    const content = `${chat.timeline?.length}${PADDING}`;
    chat.timeline?.push({ id: `${round}`, timestamp: round, type: 'assistant', content });
    page.manager.markChatDirty(chat.id);
  }
  const counts = countItems();
  if (await page.save()) report('saved', counts);
}
