import { accountOnScreen } from '../../core/accounts.ts';
import type { DiffFrame, DiffPreviewApi, RestoreOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { Chat, DiffItem, DiffRollbackEntry } from '../../core/records.ts';
import { inferScriptTypeFromPath } from '../../core/script-kinds.ts';
import {
  compactDiffContent,
  compactDiffTimelineItem,
  computeDiffSignature,
  enforceDiffRollbackCap,
  pathOfSignature,
} from '../../models/diff-storage.ts';
import { isChatScrollPinnedToBottom, scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { isKeptOpen, keepOpenState } from '../../ui/open-state.ts';
import { placeEditCard } from '../activity/row-element.ts';
import { EXPANDED_RECENT_DIFF_CARDS } from '../list/constants.ts';
import { messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { createDiffCard, readDiffContent, type ScriptRange, setOpen } from './diff-card.ts';
import { openScriptInStudio, restoreLocalFile, restoreScriptViaEdge } from './script-files.ts';

const DEFAULT_NAME = 'Script.lua';

/** By this the page remembers what the user has made of a card. */
const keyOf = (itemId: string | undefined) => `diff ${itemId}`;

/** The agent's script edits: what the chat shows of each, and the whole texts that a rewind takes back. */
export class DiffPreview implements DiffPreviewApi {
  constructor(private readonly hub: Hub) {}

  showToChat(frame: DiffFrame, chat: Chat | null, isOnScreen: boolean): void {
    if (!chat) return;
    const fileName = readText(frame.fileName) || DEFAULT_NAME;
    const scriptPath = readText(frame.path) || fileName;
    const scriptType = readText(frame.scriptType) || inferScriptTypeFromPath(scriptPath, fileName);
    const sig = computeDiffSignature(frame);
    if (hasDuplicateDiff(chat, sig)) {
      console.log('[DIFF STORAGE] Skipped a repeated diff of', scriptPath);
      return;
    }
    this.keepForRollback(frame, chat, { scriptPath, fileName, scriptType });
    const content = compactDiffContent(frame);
    const item = this.hub.messageRenderer.addToTimeline(
      { type: 'diff', v: 2, sig, content, fileName, path: scriptPath, scriptType },
      chat,
    );
    saveChangedChat(this.hub, chat.id);
    if (isOnScreen && item?.type === 'diff') this.showLiveCard(item);
  }

  createElement(item: Pick<DiffItem, 'content'> & { id?: string }, expanded: boolean): HTMLElement {
    const diff = readDiffContent(item.content);
    const key = keyOf(item.id);
    return el(
      'div',
      { class: 'message assistant', dataset: { timelineItemId: item.id } },
      diff
        ? createDiffCard(diff, {
            expanded: isKeptOpen(key, expanded),
            onToggle: (isOpen) => keepOpenState(key, isOpen),
            openScript: (path, range) => void this.openScriptInStudio(path, range),
          })
        : el('div', { class: 'message-status' }, 'This script edit can’t be shown.'),
    );
  }

  openScriptInStudio(path: string, range: ScriptRange | null = null): Promise<void> {
    return openScriptInStudio(accountOnScreen(this.hub).key, path, range);
  }

  restoreScriptViaEdge(
    path: string,
    content: string,
    apiKey = accountOnScreen(this.hub).key,
  ): Promise<boolean> {
    return restoreScriptViaEdge(apiKey, path, content);
  }

  restoreLocalFile(path: string, content: string, options: RestoreOptions = {}): Promise<boolean> {
    return restoreLocalFile(path, content, options);
  }

  /** An edit without both texts can be shown, but not taken back. */
  private keepForRollback(
    { originalContent, editedContent, localPath, messageId, chatMessageIndex, isFileSync }: DiffFrame,
    chat: Chat,
    { scriptPath, fileName, scriptType }: { scriptPath: string; fileName: string; scriptType: string },
  ): void {
    if (typeof originalContent !== 'string' || typeof editedContent !== 'string') return;
    const turn = Number.parseFloat(String(chatMessageIndex));
    const entry: DiffRollbackEntry = {
      messageId: readText(messageId),
      ...(Number.isInteger(turn) && { chatMessageIndex: turn }),
      scriptPath,
      fileName,
      originalContent,
      editedContent,
      timestamp: Date.now(),
      localPath: readText(localPath) || null,
      scriptType,
      isFileSync: Boolean(isFileSync),
    };
    chat.diffs.push(entry);
    enforceDiffRollbackCap(chat);
    if (entry.localPath) chat.pathMappings[entry.localPath] = scriptPath;
  }

  private showLiveCard(item: DiffItem): void {
    const list = messageList();
    if (!list) return;
    placeEditCard(list, this.createElement(item, true));
    // Nothing closes under the eyes of somebody who has scrolled up to read.
    if (isChatScrollPinnedToBottom()) closeOlderCards(list);
    scrollChatMessagesToEnd();
    this.hub.messageRenderer.enforceLiveMountedItemCap();
  }
}

/** The chat would open with the newest cards open too. */
function closeOlderCards(list: HTMLElement): void {
  const cards = [...list.querySelectorAll('.inline-diff')];
  for (const card of cards.slice(0, -EXPANDED_RECENT_DIFF_CARDS)) {
    const id = card.closest<HTMLElement>('[data-timeline-item-id]')?.dataset.timelineItemId;
    if (!isKeptOpen(keyOf(id))) setOpen(card, false);
  }
}

/** Only the script's newest edit can be repeated: after any other, the same edit is a new one. */
function hasDuplicateDiff(chat: Chat, sig: string): boolean {
  const path = pathOfSignature(sig);
  const newest = chat.timeline?.findLast((item): item is DiffItem => {
    if (item.type !== 'diff') return false;
    compactDiffTimelineItem(item);
    return pathOfSignature(item.sig ?? '') === path;
  });
  return newest?.sig === sig;
}
