/** The readings of a chat's context window, and the ring in the composer that shows the newest. */

import type { ContextUsageOperations } from '../../core/contracts/composer.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat } from '../../core/records.ts';
import { findById } from '../../ui/dom.ts';
import {
  appendContextWindowActivity,
  type ContextWindowSnapshot,
  clearContextWindowActivities,
  deriveLatestContextWindowSnapshot,
  migrateLegacyContextWindowActivities,
} from './context-window.ts';
import { describeContextUsage, ringColour } from './ring-texts.ts';

/** The circumference of a circle with the radius 13. */
const COMPOSER_CONTEXT_RING_CIRCUMFERENCE = 81.68;
/** Nobody sees so small a change slide, and each frame of it would draw the page. */
const LEAST_SLIDE = 1;

function fallbacksFor(hub: Hub, chat: Chat) {
  return {
    fallbackProvider: hub.getChatProvider(chat),
    fallbackModel: chat.model || (hub.selectedModel ?? ''),
  };
}

function getChatContextUsage(hub: Hub, chat: Chat): ContextWindowSnapshot | null {
  if (chat.contextUsage) migrateLegacyContextWindowActivities(chat, fallbacksFor(hub, chat));
  return deriveLatestContextWindowSnapshot(chat.activities);
}

export const contextUsage: ContextUsageOperations & ThisType<Hub> = {
  updateChatContextUsage(chat, reading) {
    if (!chat) return null;
    const { usage, changed } = appendContextWindowActivity(chat, reading, fallbacksFor(this, chat));
    if (changed) this.saveChat(chat);
    if (usage && isOnScreen(this, chat.id)) this.renderComposerContextUsage(chat);
    return usage;
  },
  clearChatContextUsage(chat, { rerender = true } = {}) {
    if (!chat) return false;
    const cleared = clearContextWindowActivities(chat);
    if (cleared) this.saveChat(chat);
    if (rerender && isOnScreen(this, chat.id)) this.renderComposerContextUsage(chat);
    return cleared;
  },
  renderComposerContextUsage(chat) {
    const indicator = findById('composer-context-indicator');
    const button = findById('composer-context-button');
    const ring = indicator?.querySelector<SVGElement>('#composer-context-ring-progress');
    if (!indicator || !button || !ring) return;
    const shown = chat === undefined ? this.store.getActiveChat() : chat;
    const usage = shown && getChatContextUsage(this, shown);

    const texts = usage ? describeContextUsage(usage) : null;
    indicator.classList.toggle('hidden', !texts);
    button.setAttribute('aria-label', texts?.label ?? 'Context usage unavailable');
    findById('composer-context-tip-primary')?.replaceChildren(texts?.primary ?? '');
    findById('composer-context-tip-secondary')?.replaceChildren(texts?.secondary ?? '');
    const hiddenShare = 1 - (usage?.usedPercentage ?? 0) / 100;
    const offset = COMPOSER_CONTEXT_RING_CIRCUMFERENCE * hiddenShare;
    const slides = Math.abs(offset - Number.parseFloat(ring.style.strokeDashoffset)) >= LEAST_SLIDE;
    ring.style.transition = slides ? '' : 'none';
    ring.style.strokeDashoffset = offset.toFixed(2);
    ring.style.stroke = usage ? ringColour(usage.usedPercentage) : '';
  },
};
