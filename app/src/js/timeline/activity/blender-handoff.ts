/**
 * What becomes of a turn's Blender work. Its scene is shown live and held until the turn ends, when the last one joins
 * the chat; a model that was imported or rigged joins it at once.
 */
import {
  findActiveBlenderImportRow,
  importStartedAt,
  startBlenderImportProgress,
  updateBlenderImportProgress,
} from '../../cards/blender/blender-import-progress.ts';
import {
  clearLiveBlenderPreview,
  createBlenderPreviewElement,
  installBlenderPreviews,
  showLiveBlenderPreview,
} from '../../cards/blender/blender-preview.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type { BlenderImportProgress, BlenderPreviewFields } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { readText, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';
import type { BlenderPreviewItem, Chat } from '../../core/records.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { appendLive, messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';

type BlenderPreviewSnapshot = Pick<BlenderPreviewItem, 'path' | 'objects' | 'tool' | 'name'>;

function readSnapshot(frame: BlenderPreviewFields): BlenderPreviewSnapshot | null {
  const path = readText(frame.path);
  if (!path) return null;
  const name = readTrimmedText(frame.name);
  const tool = frame.tool === 'import' || frame.tool === 'rig' ? frame.tool : 'run_python';
  return { path, objects: toFiniteNumber(frame.objects) ?? 0, tool, ...(name && { name }) };
}

export class BlenderHandoff {
  private readonly pendingBlenderPreviews: ChatMap<BlenderPreviewSnapshot>;
  /** The last report of each chat's import, for its row when the user returns to the chat. */
  private readonly importReports: ChatMap<{ progress: BlenderImportProgress; at: number }>;

  constructor(private readonly hub: Hub) {
    this.pendingBlenderPreviews = new ChatMap(hub, (_, chatId) => clearLiveBlenderPreview(chatId));
    this.importReports = new ChatMap(hub);
    installBlenderPreviews(hub);
  }

  attachPreview(chatId: string, frame: BlenderPreviewFields): void {
    const { store } = this.hub;
    const snapshot = readSnapshot(frame);
    const chat = store.getChatById(chatId);
    if (!snapshot || !chat) return;
    if (snapshot.tool !== 'run_python') {
      // The model is in Studio; the scene that it came from is no longer the point.
      this.takeScene(chatId);
      this.addBlenderPreviewToChat(chatId, snapshot);
      return;
    }
    if (!store.isChatProcessing(chatId)) {
      this.keepLateScene(chat, snapshot);
      return;
    }
    this.pendingBlenderPreviews.set(chatId, snapshot);
    showLiveBlenderPreview(chatId, store.get('activeChatId'), snapshot);
    if (isOnScreen(this.hub, chatId)) scrollChatMessagesToEnd();
  }

  flushPreview(chatId: string): void {
    const scene = this.takeScene(chatId);
    if (scene) this.addBlenderPreviewToChat(chatId, scene);
  }

  /** An export may outlast a stop. Held, it would stay in the dock and pass for the next turn's work. */
  private keepLateScene(chat: Chat, scene: BlenderPreviewSnapshot): void {
    const last = chat.timeline?.at(-1);
    if (last?.type !== 'blender_preview' || last.tool !== 'run_python') {
      this.addBlenderPreviewToChat(chat.id, scene);
      return;
    }
    Object.assign(last, scene);
    saveChangedChat(this.hub, chat.id, () => this.hub.messageRenderer.render({ scrollToBottom: false }));
  }

  private takeScene(chatId: string): BlenderPreviewSnapshot | undefined {
    const scene = this.pendingBlenderPreviews.get(chatId);
    this.pendingBlenderPreviews.delete(chatId);
    clearLiveBlenderPreview(chatId);
    return scene;
  }

  private addBlenderPreviewToChat(chatId: string, snapshot: BlenderPreviewSnapshot): void {
    const chat = this.hub.store.getChatById(chatId);
    if (!chat) return;
    chat.timeline ??= [];
    const timestamp = Date.now();
    const id = `blender-preview-${timestamp}-${chat.timeline.length}`;
    const item: BlenderPreviewItem = { type: 'blender_preview', id, timestamp, ...snapshot };
    chat.timeline.push(item);
    saveChangedChat(this.hub, chatId, () => {
      appendLive(this.hub, createBlenderPreviewElement(item));
    });
  }

  applyImportProgress(chatId: string, progress: BlenderImportProgress): void {
    this.rememberBlenderImportProgress(chatId, progress);
    const row = isOnScreen(this.hub, chatId) && findActiveBlenderImportRow(messageList());
    if (row) updateBlenderImportProgress(row, progress);
  }

  resumeImportProgress(row: HTMLElement, chatId: string): void {
    startBlenderImportProgress(row);
    const progress = this.latestBlenderImportProgress(chatId, importStartedAt(row));
    if (progress) updateBlenderImportProgress(row, progress);
  }

  private rememberBlenderImportProgress(chatId: string, progress: BlenderImportProgress): void {
    this.importReports.set(chatId, { progress, at: Date.now() });
  }

  /** A report from before `since` is of an earlier import. */
  private latestBlenderImportProgress(chatId: string, since: number): BlenderImportProgress | null {
    const report = this.importReports.get(chatId);
    return report && report.at >= since ? report.progress : null;
  }
}
