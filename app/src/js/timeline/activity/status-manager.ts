import type {
  BlenderImportProgress,
  BlenderPreviewFields,
  StatusManagerApi,
} from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { StatusItem, TurnCostMeta } from '../../core/records.ts';
import { installSearchGroupToggle } from '../folds/search-group.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { isQuickLookupStatusText } from './activity-kinds.ts';
import { BlenderHandoff } from './blender-handoff.ts';
import { attachCommandOutput, installCommandToggle } from './command-chips.ts';
import { LiveRows } from './live-rows.ts';
import { ProcessingFallback } from './processing-fallback.ts';
import { SavedRows } from './saved-rows.ts';
import { openStatusItems, settleStatusItem } from './settle.ts';
import { ThinkingHeadlines } from './thinking-headlines.ts';
import { TurnCostMeter } from './turn-cost-meter.ts';

export { isQuickLookupStatusText, isVagueActivityStatusText } from './activity-kinds.ts';

/** What the agent is doing, as rows of the chat on screen and of the timelines, and what the running turns cost. */
export class StatusManager implements StatusManagerApi {
  private readonly headlines: ThinkingHeadlines;
  private readonly liveRows: LiveRows;
  private readonly savedRows: SavedRows;
  private readonly fallback: ProcessingFallback;
  private readonly costs: TurnCostMeter;
  private readonly blender: BlenderHandoff;

  constructor(private readonly hub: Hub) {
    this.headlines = new ThinkingHeadlines(hub);
    this.liveRows = new LiveRows(hub, this.headlines);
    this.savedRows = new SavedRows(hub, this.headlines);
    this.fallback = new ProcessingFallback(hub);
    this.costs = new TurnCostMeter(hub);
    this.blender = new BlenderHandoff(hub);
    installCommandToggle();
    installSearchGroupToggle();
  }

  show(label: string, detail = '', command = ''): void {
    this.liveRows.show(label, detail, command);
  }

  hide(): void {
    this.liveRows.finishAll();
    this.fallback.scheduleProcessingFallback();
  }

  saveToChat(chatId: string, label: string, detail = '', command = ''): void {
    this.savedRows.save(chatId, label, detail, command);
  }

  finalizeInChat(chatId: string): void {
    this.savedRows.finalize(chatId);
  }

  markStepsAsCutOff(): void {
    for (const chatId of this.hub.store.get('processingChatIds')) {
      this.savedRows.markAsCutOff(chatId);
      this.blender.flushPreview(chatId);
    }
  }

  settleForNewReasoning(chatId: string, { showThinking = false } = {}): void {
    if (!chatId) return;
    if (isOnScreen(this.hub, chatId)) {
      this.liveRows.settleLookups(showThinking);
      return;
    }
    const isLookup = (item: StatusItem) => !item.thinkingHeadline && isQuickLookupStatusText(item.text);
    const lookups = openStatusItems(this.hub.store.getChatById(chatId)?.timeline ?? []).filter(isLookup);
    if (lookups.length === 0) return;
    for (const item of lookups) settleStatusItem(item);
    saveChangedChat(this.hub, chatId);
  }

  noteStreamActivity(chatId: string): void {
    this.fallback.noteStreamActivity(chatId);
  }

  attachCommandOutput(chatId: string, command: string, output: string): void {
    attachCommandOutput(this.hub, chatId, command, output);
  }

  showThinkingHeadline(
    chatId: string,
    itemId: string,
    headline: string,
    options: { final?: boolean } = {},
  ): boolean {
    return this.headlines.show(chatId, itemId, headline, options);
  }

  clearThinkingHeadline(chatId: string, options: { flush?: boolean } = {}): void {
    this.headlines.clear(chatId, options);
  }

  finalizePendingThinkingHeadlineInChat(chatId: string): void {
    this.headlines.finalizePendingThinkingHeadlineInChat(chatId);
  }

  beginTurnActionCost(chatId: string, _balance: number | null, meta: TurnCostMeta | null): void {
    this.costs.begin(chatId, meta);
  }

  ensureTurnActionCostMeta(chatId: string, meta: TurnCostMeta): void {
    this.costs.ensureMeta(chatId, meta);
  }

  getTurnActionCostMeta(chatId: string): TurnCostMeta | null {
    return this.costs.getMeta(chatId);
  }

  getTurnCreditsMode(chatId: string): boolean | null {
    return this.costs.getTurnCreditsMode(chatId);
  }

  attachBlenderPreview(chatId: string, frame: BlenderPreviewFields): void {
    this.blender.attachPreview(chatId, frame);
  }

  flushBlenderPreview(chatId: string): void {
    this.blender.flushPreview(chatId);
  }

  applyBlenderImportProgress(chatId: string, progress: BlenderImportProgress): void {
    this.blender.applyImportProgress(chatId, progress);
  }

  resumeBlenderImportProgress(row: HTMLElement, chatId: string): void {
    this.blender.resumeImportProgress(row, chatId);
  }
}
