/** The page's one socket to the helper: keeps it open, and tells each new connection what it must know. */

import type { ConnectionState, WebSocketManagerApi } from '../core/contracts/link.ts';
import { errorMessage } from '../core/errors.ts';
import type { Hub } from '../core/hub.ts';
import { asRecord } from '../core/outside-values.ts';
import { shellBridge } from '../core/platform.ts';
import { withTimeout } from '../core/with-timeout.ts';
import type { InboundFrame, OutboundFrame } from '../protocol/frames.ts';
import { findById } from '../ui/dom.ts';
import { hideDialog, showDialog } from '../ui/modals.ts';
import { isShown } from '../ui/screens.ts';
import { hideRestartStep, shellVersionFromUserAgent, showRestartStep } from './connection-restart-step.ts';
import { checkHelperUpdate } from './helper-update-check.ts';
import { createLocalAPIWebSocket } from './local-api-auth.ts';

const MODAL = 'connection-error-modal';
const ATTEMPTS_BEFORE_MODAL = 3;
const JITTER_MS = 150;
/** A helper that is slow to say what it knows doesn't hold up the prompts that wait. */
const BRIEFING_LIMIT_MS = 5000;

/** Names the connection reports of this page load. */
const PAGE_LOAD_ID = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;

function isFrame(value: unknown): value is InboundFrame {
  return typeof asRecord(value).type === 'string';
}

export class WebSocketManager implements WebSocketManagerApi {
  ws: WebSocket | null = null;
  state: ConnectionState = 'idle';
  /** Begun since the last open or the user's last Retry. */
  connectAttempts = 0;
  baseBackoffMs = 300;
  maxBackoffMs = 10_000;
  /** A helper that hangs still takes connections; the browser alone would wait for its answer for minutes. */
  openTimeoutMs = 5000;
  errorModalShows = 0;
  userRetries = 0;
  /** Failed attempts and dropped connections of this page load. */
  totalFailedAttempts = 0;

  private hasAnnouncedKey = false;
  /** The socket whose helper has heard all that a turn needs. */
  private briefed: WebSocket | null = null;
  private reconnectTimer: ReturnType<typeof setTimeout> | null = null;
  private reconnectDisabled = false;
  /** An attempt whose number is no longer current discards its socket. */
  private connectionGeneration = 0;
  /** The attempt of the user's Retry has neither opened nor failed yet. */
  private userRetryPending = false;

  constructor(private readonly hub: Hub) {}

  get isStarting(): boolean {
    return this.state === 'open' ? !this.takesPrompts : !this.briefed && this.errorModalShows === 0;
  }

  get takesPrompts(): boolean {
    return this.ws !== null && this.ws === this.briefed && this.ws.readyState === WebSocket.OPEN;
  }

  connect(): void {
    this.reconnectDisabled = false;
    this.cancelReconnect();
    void this.startConnection();
  }

  forceReconnect(): void {
    this.userRetries += 1;
    this.userRetryPending = true;
    this.connectAttempts = 0;
    this.connect();
  }

  stop(): void {
    this.reconnectDisabled = true;
    this.connectionGeneration += 1;
    this.state = 'closed';
    this.cancelReconnect();
    this.dropSocket();
  }

  send(frame: OutboundFrame | string): boolean {
    if (this.ws?.readyState !== WebSocket.OPEN) {
      this.log('ws_send_blocked');
      return false;
    }
    this.ws.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
    return true;
  }

  announceKey(): void {
    const apiKey = this.hub.getEffectiveApiKey();
    // A helper that has outlived the last connection would keep the key of an account that was left meanwhile.
    if (apiKey || this.hasAnnouncedKey) this.send({ type: 'set_api_key', api_key: apiKey });
    this.hasAnnouncedKey ||= apiKey !== '';
  }

  showErrorModal(): void {
    if (!findById(MODAL) || isShown(MODAL)) return;
    showDialog(this.hub, MODAL, null, { isAsked: false });
    this.errorModalShows += 1;
    this.reportErrorModal();
  }

  hideErrorModal(): void {
    this.resetRetryButton();
    hideRestartStep();
    findById('connection-folder-error')?.classList.add('hidden');
    hideDialog(this.hub, MODAL);
  }

  computeReconnectDelay(): number {
    const backoff = this.baseBackoffMs * 2 ** Math.max(0, this.connectAttempts - 1);
    return Math.min(this.maxBackoffMs, backoff) + Math.floor(Math.random() * JITTER_MS);
  }

  private async startConnection(): Promise<void> {
    if (this.reconnectDisabled) return;
    this.connectionGeneration += 1;
    const generation = this.connectionGeneration;
    const isOvertaken = () => generation !== this.connectionGeneration || this.reconnectDisabled;
    this.dropSocket();
    this.state = 'connecting';
    this.connectAttempts += 1;
    // The page may have loaded while the helper was away, and the host named no address.
    this.hub.wsUrl ||= (await shellBridge()?.getWsUrl()) ?? '';
    const { wsUrl } = this.hub;
    this.log('ws_connect_attempt', { attempt: this.connectAttempts, url: wsUrl });
    try {
      // An empty address would lead to the origin of the page.
      if (!wsUrl) throw new Error('The address of the helper is unknown');
      const socket = await createLocalAPIWebSocket(wsUrl);
      if (isOvertaken()) socket.close();
      else this.adopt(socket);
    } catch (error) {
      if (isOvertaken()) return;
      this.log('ws_create_error', { error: errorMessage(error) });
      this.scheduleReconnect();
    }
  }

  private adopt(socket: WebSocket): void {
    this.ws = socket;
    const openTimer = setTimeout(() => socket.close(), this.openTimeoutMs);
    socket.onopen = () => {
      clearTimeout(openTimer);
      this.onOpen();
    };
    socket.onmessage = ({ data }) => this.onMessage(data);
    socket.onerror = () => this.log('ws_error');
    socket.onclose = () => {
      clearTimeout(openTimer);
      if (this.reconnectDisabled) this.state = 'closed';
      else this.scheduleReconnect();
    };
  }

  /** Without handlers, so that its end schedules nothing. */
  private dropSocket(): void {
    const socket = this.ws;
    if (!socket) return;
    socket.onopen = null;
    socket.onmessage = null;
    socket.onerror = null;
    socket.onclose = null;
    socket.close();
    this.ws = null;
  }

  private onMessage(data: unknown): void {
    try {
      const frame: unknown = JSON.parse(String(data));
      if (!isFrame(frame)) throw new Error('The frame has no type');
      this.hub.handleMessage(frame);
    } catch (error) {
      this.log('ws_message_parse_error', { error: errorMessage(error) });
    }
  }

  // ---- a new connection

  private onOpen(): void {
    const { hub } = this;
    this.state = 'open';
    performance.mark('helper-connected');
    this.log('ws_open', { attempt: this.connectAttempts });
    this.connectAttempts = 0;
    this.userRetryPending = false;
    this.hideErrorModal();
    const stoppedChats = this.clearStaleStateOnReconnect();

    this.announceKey();
    hub._lastDiscordPresenceKey = '';
    hub.sendDiscordPresence();
    hub.sendAddQuorvexMCPServerPreference();
    hub.sendRenderStylePreference();
    const briefing = [hub.sendMcpServersPreference(), hub.skillsManager.onHelperConnected()];
    hub.settings.onHelperConnected();
    hub.messageRenderer.onHelperConnected();
    // A new connection usually means a new helper, without the warm sessions of the old one.
    hub.prewarmedChatIds.clear();
    hub.maybePrewarmActiveCodexSession();
    void checkHelperUpdate(hub.wsUrl);
    hub.projectManager.syncManager.retryFailedSave();
    void this.takePrompts(briefing, stoppedChats);
  }

  /** Prompts that had no connection leave once the helper knows what their turns need. */
  private async takePrompts(briefing: Promise<void>[], stoppedChats: string[]): Promise<void> {
    const socket = this.ws;
    await withTimeout(Promise.allSettled(briefing), BRIEFING_LIMIT_MS);
    // The next connection has a briefing of its own.
    if (this.ws !== socket || this.state !== 'open') return;
    this.briefed = socket;
    const { messageSender, planModeManager } = this.hub;
    planModeManager.handleReconnect();
    for (const chatId of stoppedChats) messageSender.processNextQueued(chatId);
    messageSender.releaseOverdueQueues();
  }

  /** The helper runs no turn of an earlier connection. Gives the chats that were about to stop. */
  private clearStaleStateOnReconnect(): string[] {
    const { hub } = this;
    const sender = hub.messageSender;
    const abandoned = this.chatsWithSentTurns();
    if (abandoned.length > 0) this.log('ws_clear_processing', { count: abandoned.length });
    // Turns that the user has stopped end first, and need no word on the connection.
    const stoppedChats = sender.resetStopStateForReconnect();
    for (const chatId of abandoned) sender.abandonTurn(chatId, 'disconnected');
    if (hub.isPlaytestActive()) {
      this.log('ws_clear_playtest');
      hub.clearPlaytestState('reconnect');
    }
    return stoppedChats;
  }

  private chatsWithSentTurns(): string[] {
    const { store, messageSender } = this.hub;
    return [...store.get('processingChatIds')].filter((id) => !messageSender.isAwaitingRuntime(id));
  }

  // ---- a lost or failed one

  private scheduleReconnect(): void {
    if (this.reconnectDisabled || this.reconnectTimer !== null) return;
    this.totalFailedAttempts += 1;
    if (this.userRetryPending) {
      this.userRetryPending = false;
      this.resetRetryButton();
      showRestartStep();
    }
    if (this.connectAttempts >= ATTEMPTS_BEFORE_MODAL) {
      // The user is about to restart, and no later connection would tell these chats what became of their turns.
      for (const id of this.chatsWithSentTurns()) this.hub.messageSender.abandonTurn(id, 'disconnected');
      this.showErrorModal();
    }
    const delayMs = this.computeReconnectDelay();
    this.state = 'backoff';
    this.log('ws_reconnect_scheduled', { attempt: this.connectAttempts + 1, delay_ms: delayMs });
    this.reconnectTimer = setTimeout(() => {
      this.reconnectTimer = null;
      void this.startConnection();
    }, delayMs);
  }

  private cancelReconnect(): void {
    if (this.reconnectTimer !== null) clearTimeout(this.reconnectTimer);
    this.reconnectTimer = null;
  }

  private resetRetryButton(): void {
    const button = findById('btn-connection-retry');
    button?.querySelector('.retry-text')?.classList.remove('hidden');
    button?.querySelector('.retry-spinner')?.classList.remove('visible');
  }

  private reportErrorModal(): void {
    this.hub.aiProviderAnalytics.emit({
      event_id: `connection:${PAGE_LOAD_ID}:${this.errorModalShows}`,
      event_type: 'connection_error',
      source: 'desktop_connection_modal',
      reason: this.userRetries > 0 ? 'modal_shown_after_retry' : 'modal_shown',
      chat_id: 'connection',
      turn_id: `connection:${PAGE_LOAD_ID}`,
      provider: 'helper',
      model: 'n/a',
      app_version: shellVersionFromUserAgent(),
      // Counts, not times: the site's event has no fields of their own for them.
      duration_ms: this.totalFailedAttempts,
      threshold_ms: this.userRetries,
    });
  }

  /** What has arrived is never logged. */
  private log(event: string, fields: Readonly<Record<string, unknown>> = {}): void {
    console.log(JSON.stringify({ event, component: 'websocket', state: this.state, ...fields }));
  }
}
