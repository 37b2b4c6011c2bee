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
import { el } from '../../ui/dom.ts';
import { placeEditCard } from '../activity/row-element.ts';
import { messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { createDiffCard, DEFAULT_SCRIPT_NAME, readDiffContent, type ScriptRange } from './diff-card.ts';
import { noteScriptAuthor } from './script-authors.ts';
import { openScriptInStudio, restoreLocalFile, restoreScriptViaEdge } from './script-files.ts';

/** The agent's script edits: what the chat shows of each, and the whole texts that a rewind takes back. */
export class DiffPreview implements DiffPreviewApi {
  constructor(private readonly hub: Hub) {}

  showToChat(frame: DiffFrame, chat: Chat | null, shouldUpdateUI: boolean): void {
    if (!chat) return;
    const fileName = readText(frame.fileName) || DEFAULT_SCRIPT_NAME;
    const scriptPath = readText(frame.path) || fileName;
    const scriptType = readText(frame.scriptType) || inferScriptTypeFromPath(scriptPath, fileName);
    const sig = computeDiffSignature(frame);
    if (hasDuplicateDiff(chat, sig)) {
      console.log('[DIFF STORAGE] Skipped a repeated diff of', scriptPath);
      return;
    }
    if (!frame.isFileSync) noteScriptAuthor(this.hub, chat, scriptPath);
    const content = compactDiffContent(frame);
    const item = this.hub.messageRenderer.addToTimeline(
      { type: 'diff', v: 2, sig, content, fileName, path: scriptPath, scriptType },
      chat,
    );
    this.keepForRollback(frame, chat, { scriptPath, fileName, scriptType, itemId: item?.id });
    saveChangedChat(this.hub, chat.id);
    if (shouldUpdateUI && item?.type === 'diff') this.appendDiffElement(item);
  }

  renderMessage(item: Pick<DiffItem, 'content'> & { id?: string }, expanded: boolean): HTMLElement {
    const diff = readDiffContent(item.content);
    return el(
      'div',
      { class: 'message assistant', dataset: { timelineItemId: item.id } },
      diff
        ? createDiffCard(diff, {
            expanded,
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
    {
      scriptPath,
      fileName,
      scriptType,
      itemId,
    }: Pick<DiffRollbackEntry, 'scriptPath' | 'fileName' | 'scriptType' | 'itemId'>,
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
      itemId,
    };
    chat.diffs.push(entry);
    enforceDiffRollbackCap(chat);
    if (entry.localPath) chat.pathMappings[entry.localPath] = scriptPath;
  }

  private appendDiffElement(item: DiffItem): void {
    const list = messageList();
    if (!list) return;
    placeEditCard(list, this.renderMessage(item, true));
    this.hub.messageRenderer.enforceLiveMountedItemCap();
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
