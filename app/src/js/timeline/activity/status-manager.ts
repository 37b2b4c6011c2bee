import type {
  BlenderImportProgress,
  BlenderPreviewFields,
  StatusManagerApi,
} from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { TurnCostMeta } from '../../core/records.ts';
import { installSearchGroupToggle } from '../folds/search-group.ts';
import { ActivityRows } from './activity-rows.ts';
import { BlenderHandoff } from './blender-handoff.ts';
import { attachCommandOutput, installCommandToggle } from './command-chips.ts';
import { ProcessingFallback } from './processing-fallback.ts';
import { TurnCostMeter } from './turn-cost-meter.ts';

/** What the agent is doing, as rows of the chat on screen and of the timelines, and what the running turns cost. */
export class StatusManager implements StatusManagerApi {
  private readonly rows: ActivityRows;
  private readonly fallback: ProcessingFallback;
  private readonly costs: TurnCostMeter;
  private readonly blender: BlenderHandoff;

  constructor(private readonly hub: Hub) {
    this.rows = new ActivityRows(hub);
    this.fallback = new ProcessingFallback(hub);
    this.costs = new TurnCostMeter(hub);
    this.blender = new BlenderHandoff(hub);
    installCommandToggle();
    installSearchGroupToggle();
  }

  /** Shows a step of the chat on screen. */
  show(label: string, detail = '', command = ''): void {
    // Without an active chat the id is an empty string, which is passed on like any other id, so
    // the rows have to cope with it.
    this.saveToChat(this.hub.store.get('activeChatId') ?? '', label, detail, command);
  }

  hide(): void {
    this.finalizeInChat(this.hub.store.get('activeChatId') ?? '');
  }

  saveToChat(chatId: string, label: string, detail = '', command = ''): void {
    this.rows.show(chatId, label, detail, command);
  }

  finalizeInChat(chatId: string, options: { cutOff?: boolean } = {}): void {
    // The rows are finished before the fallback is scheduled, so that it starts from a chat whose
    // last step is already over. A chat off screen gets no fallback, as there is nothing to draw
    // it in.
    this.rows.finish(chatId, options);
    if (isOnScreen(this.hub, chatId)) this.fallback.scheduleProcessingFallback();
  }

  flushBlenderPreviews(): void {
    for (const chatId of this.hub.store.get('processingChatIds')) this.blender.flushPreview(chatId);
  }

  settleForNewReasoning(chatId: string, { showThinking = false } = {}): void {
    this.rows.settleLookups(chatId, showThinking);
  }

  scheduleProcessingFallback(): void {
    this.fallback.scheduleProcessingFallback();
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
    { final = false }: { final?: boolean } = {},
  ): boolean {
    return this.rows.showHeadline(chatId, itemId, headline, final);
  }

  finalizePendingThinkingHeadlineInChat(chatId: string): void {
    this.rows.finalizePendingThinkingHeadlineInChat(chatId);
  }

  /**
   * The balance is accepted for the interface but not used. A null meta still clears what the
   * previous turn left, so its route can't carry over to this one.
   */
  beginTurnActionCost(chatId: string, _balance: number | null, meta: TurnCostMeta | null): void {
    this.costs.begin(chatId, meta);
  }

  /**
   * Fills in a meta only where the chat has none, so the one given at the start of the turn wins
   * over later calls.
   */
  ensureTurnActionCostMeta(chatId: string, meta: TurnCostMeta): void {
    this.costs.ensureMeta(chatId, meta);
  }

  getTurnActionCostMeta(chatId: string): TurnCostMeta | null {
    return this.costs.getMeta(chatId);
  }

  /**
   * Null means that the turn began without a stated mode. ensureTurnActionCostMeta doesn't set the
   * mode, so a chat can have a meta and still give null here.
   */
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
