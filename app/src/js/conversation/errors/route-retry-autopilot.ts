/** Retries a turn that the Standard route has failed, with a countdown on its line, and tidies up when that works. */
import { ChatMap } from '../../core/chat-map.ts';
import type { RouteFailureLine, RouteRetryAutopilotApi } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import type { TurnEnded } from '../../core/turn-events.ts';
import { saveChangedChat } from '../../timeline/list/saved-changes.ts';
import { isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { findFailureDebris } from './route-failure.ts';

const BASE_DELAY_MS = 5000;
const TICK_MS = 1000;
/** A failure line that comes so soon after the retried turn's end still prevents the clean-up. */
const OUTCOME_SETTLE_MS = 600;
const MAX_AUTOMATIC_RETRIES = 3;

const PAUSED_STATUS_TEXT = "Standard still isn't responding. Automatic retries paused; try again later.";

/** What the newest failure line of the open chat tells. It outlives the line, which every redraw replaces. */
type Watch = { chatId: string } & (
  | { phase: 'counting'; remainingMs: number; isOffline: boolean }
  | { phase: 'retrying' | 'paused' }
);

export class RouteRetryAutopilot implements RouteRetryAutopilotApi {
  private watch: Watch | null = null;
  private line: RouteFailureLine | null = null;
  /** How often each chat's stuck turn was tried again, retries by hand included. */
  private readonly retries: ChatMap<number>;
  /** Retried turns that are still to be judged; one that has ended has its timer. */
  private readonly pendingOutcomes: ChatMap<{ timer?: ReturnType<typeof setTimeout> }>;
  private expectedRetryChatId: string | null = null;
  /** The store changes its own set in place. */
  private processing: ReadonlySet<string> = new Set();

  constructor(private readonly hub: Hub) {
    this.retries = new ChatMap(hub);
    this.pendingOutcomes = new ChatMap(hub, ({ timer }) => clearTimeout(timer));
    hub.store.subscribe('activeChatId', () => this.cancel());
    hub.store.subscribe('processingChatIds', (chatIds) => this.onProcessingChange(chatIds));
    hub.store.turns.onEnded((end) => this.onTurnEnded(end));
  }

  registerNote(line: RouteFailureLine, { live }: { live: boolean }): void {
    const chatId = this.hub.store.get('activeChatId');
    if (live && chatId) this.arm(chatId);
    if (!this.watch) return;
    this.line?.show(null);
    this.line = line;
    this.draw();
  }

  fire(): boolean {
    const { hub } = this;
    const chatId = hub.store.get('activeChatId');
    if (!chatId) return false;
    const before = this.watch;
    if (before) this.setWatch({ chatId, phase: 'retrying' });
    let sent = false;
    this.expectedRetryChatId = chatId;
    try {
      sent = hub.retryQuorvexCreditsRouteFailure();
    } finally {
      this.expectedRetryChatId = null;
      if (sent) this.awaitOutcome(chatId);
      else this.setWatch(before?.phase === 'paused' ? before : null);
    }
    return sent;
  }

  private cancel(): void {
    this.setWatch(null);
    this.line = null;
  }

  private arm(chatId: string): void {
    this.dropPendingOutcome(chatId);
    if (this.getAttempts(chatId) >= MAX_AUTOMATIC_RETRIES) {
      this.setWatch({ chatId, phase: 'paused' });
      return;
    }
    const isOwed = this.hub.messageHandler.oweResend(chatId, {
      reason: 'route_failure',
      delayMs: TICK_MS,
      send: () => this.tick(),
      onCancelled: () => {
        // The button calls the countdown off too.
        if (this.watch?.phase === 'counting') this.cancel();
      },
    });
    if (isOwed) this.setWatch({ chatId, phase: 'counting', remainingMs: BASE_DELAY_MS, isOffline: false });
  }

  private tick(): number | null {
    const { hub, watch } = this;
    if (watch?.phase !== 'counting') return null;
    if (hub.isChatProcessing(watch.chatId)) {
      this.cancel();
      return null;
    }
    watch.isOffline = hub.wsManager.state !== 'open';
    if (!watch.isOffline) watch.remainingMs -= TICK_MS;
    if (watch.remainingMs <= 0) {
      this.fire();
      return null;
    }
    this.draw();
    return TICK_MS;
  }

  private awaitOutcome(chatId: string): void {
    this.retries.set(chatId, this.getAttempts(chatId) + 1);
    this.dropPendingOutcome(chatId);
    this.pendingOutcomes.set(chatId, {});
    this.draw();
  }

  /** A turn that someone else starts ends the chat's run of retries. */
  private onProcessingChange(chatIds: ReadonlySet<string>): void {
    const before = this.processing;
    this.processing = new Set(chatIds);
    for (const chatId of this.processing) {
      if (before.has(chatId) || chatId === this.expectedRetryChatId) continue;
      this.retries.delete(chatId);
      this.dropPendingOutcome(chatId);
      if (this.watch?.chatId === chatId) this.cancel();
    }
  }

  private onTurnEnded({ chatId }: TurnEnded): void {
    if (this.watch?.chatId === chatId && this.watch.phase === 'retrying') this.cancel();
    const outcome = this.pendingOutcomes.get(chatId);
    if (!outcome) return;
    clearTimeout(outcome.timer);
    outcome.timer = setTimeout(() => this.judge(chatId), OUTCOME_SETTLE_MS);
  }

  private judge(chatId: string): void {
    const { hub } = this;
    this.pendingOutcomes.delete(chatId);
    const timeline = hub.store.getChatById(chatId)?.timeline ?? [];
    const debris = findFailureDebris(timeline);
    if (debris.size === 0) return;
    for (const item of debris) timeline.splice(timeline.lastIndexOf(item), 1);
    this.retries.delete(chatId);
    saveChangedChat(hub, chatId, () =>
      hub.messageRenderer.render({ scrollToBottom: isChatScrollPinnedToBottom() }),
    );
    hub.chatSync.scheduleChatCommit({ chatId, reason: 'route_retry_success_cleanup' });
  }

  private dropPendingOutcome(chatId: string): void {
    clearTimeout(this.pendingOutcomes.get(chatId)?.timer);
    this.pendingOutcomes.delete(chatId);
  }

  private getAttempts(chatId: string): number {
    return this.retries.get(chatId) ?? 0;
  }

  private setWatch(watch: Watch | null): void {
    this.watch = watch;
    this.draw();
  }

  private draw(): void {
    const { watch, line } = this;
    if (!watch) {
      line?.show(null);
      return;
    }
    const isRetrying = watch.phase === 'retrying';
    const attempt = this.getAttempts(watch.chatId) + 1;
    line?.show({ text: describe(watch), attempt, isRetrying });
  }
}

function describe(watch: Watch): string {
  if (watch.phase !== 'counting') return watch.phase === 'paused' ? PAUSED_STATUS_TEXT : 'Retrying…';
  if (watch.isOffline) return 'Standard hit a snag — waiting for connection…';
  return `Standard hit a snag — retrying in ${Math.ceil(watch.remainingMs / 1000)}s…`;
}
