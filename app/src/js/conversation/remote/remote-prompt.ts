/** Runs a prompt from the web dashboard as an ordinary turn, and tells the dashboard how it goes. */
import { readDraft } from '../../composer/composer-draft.ts';
import { accountKeyOfChat } from '../../core/account-key.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type { RemotePrompt, RemotePromptRunnerApi, SendOptions } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { readText, readTrimmedText } from '../../core/outside-values.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';
import type { Chat } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import type { TurnEnded } from '../../core/turn-events.ts';
import { findSavedModel } from '../../models/model-catalog.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';
import { MSG } from '../../protocol/messages.ts';
import { isKeyRefused, resolveEdgeUrlForApiKey } from '../../setup/sign-in/api-validation.ts';
import { readReply } from '../receiving/payload.ts';
import { withoutKeys } from '../telemetry/without-keys.ts';
import { type OpenRun, OpenRuns } from './open-runs.ts';
import { RunEvents, type RunStatus, type Timer, type Transport } from './run-events.ts';

const PROMPT_ID = /^[\w-]{1,100}$/;
const MAX_SEEN_IDS = 50;
/**
 * A run outlasts an error, a stop or its page by this long: an automatic retry that begins meanwhile continues it, and so
 * does the edge when it hands the prompt to the next page.
 */
const END_GRACE_MS = 12_000;
/** Its texts before are unknown, so it always begins a paragraph. */
const CUT_OFF = '\n\nQuorvex closed or reloaded before this run finished.';

interface Surroundings extends Transport {
  isKeyValid(key: string): boolean;
}

const PLATFORM: Surroundings = {
  fetchImpl: (url, init) => fetch(url, init),
  setTimer: (step, delayMs) => setTimeout(step, delayMs),
  clearTimer: (timer) => clearTimeout(timer),
  isKeyValid: (key) => !isKeyRefused(key),
};

/** A run that has begun and not yet ended. */
interface Job {
  id: string;
  chatId: string;
  events: RunEvents;
  pendingEnd: { status: RunStatus; endTimer: Timer } | null;
  sawOutput: boolean;
  /** An error has come, and no output since. */
  errorSeen: boolean;
}

function turnDown(events: RunEvents, text: string, status: RunStatus): void {
  events.report({ kind: 'text', text });
  events.report({ kind: 'status', text: status });
}

export class RemotePromptRunner implements RemotePromptRunnerApi {
  private readonly surroundings: Surroundings;
  private readonly jobs: ChatMap<Job>;
  /** The edge may deliver a prompt twice. Oldest first. */
  private seenIds: string[] = [];
  private readonly openRuns = new OpenRuns();

  constructor(
    private readonly hub: Hub,
    replacements: Partial<Surroundings> = {},
  ) {
    this.surroundings = { ...PLATFORM, ...replacements };
    this.jobs = new ChatMap(hub, (job) => this.finish(job, job.pendingEnd?.status ?? 'error'));
    hub.store.turns.observe((frame, chatId) => this.observe(frame, chatId));
    hub.store.turns.onEnded((end) => this.noteEndWithoutFrame(end));
  }

  handle(frame: RemotePrompt): void {
    const { hub } = this;
    const id = PROMPT_ID.exec(readText(frame.id))?.[0] ?? '';
    if (this.seenIds.includes(id)) return;
    if (id) this.seenIds = [...this.seenIds, id].slice(-MAX_SEEN_IDS);
    this.openRuns.forget(id);
    console.log('[REMOTE_PROMPT] Received', id || '(no id)');

    const prompt = readTrimmedText(frame.prompt);
    const apiKey = hub.getEffectiveApiKey().trim();
    const events = this.eventsOf(id, apiKey);
    const refusal = this.findRefusal(prompt, apiKey);
    const chat = refusal ? null : this.pickChat();
    if (chat) {
      this.run(id, chat, prompt, this.resolveModel(frame.model), events);
      return;
    }
    const reason = refusal ?? 'Open a project in Quorvex first.';
    console.warn('[REMOTE_PROMPT] Not running:', reason);
    turnDown(events, reason, 'ignored');
  }

  async endRuns(): Promise<void> {
    const jobs = [...this.jobs].map(([, job]) => job);
    for (const job of jobs) this.finish(job, job.pendingEnd?.status ?? 'stopped');
    await Promise.all(jobs.map(({ events }) => events.whenDelivered()));
  }

  takeOver(): void {
    for (const run of this.openRuns.all) {
      this.surroundings.setTimer(() => {
        if (!this.seenIds.includes(run.id)) this.endCutOff(run);
      }, END_GRACE_MS);
    }
  }

  private endCutOff({ id, chatId, end }: OpenRun): void {
    const events = this.eventsOf(id, accountKeyOfChat(this.hub, chatId).trim());
    if (!end) events.report({ kind: 'text', text: CUT_OFF });
    this.reportEnd({ id, chatId, events }, end ?? 'error');
  }

  private eventsOf(id: string, apiKey: string): RunEvents {
    const edgeUrl = resolveEdgeUrlForApiKey(apiKey, this.hub.config.edgeUrl);
    return new RunEvents({ id, apiKey, edgeUrl }, this.surroundings);
  }

  private findRefusal(prompt: string, apiKey: string): string | null {
    if (!prompt) return 'Empty prompt.';
    return apiKey && this.surroundings.isKeyValid(apiKey) ? null : 'Quorvex has no valid API key set.';
  }

  private pickChat(): Chat | null {
    const { hub } = this;
    const open = hub.store.getActiveChat();
    // The open chat stays when another project is entered, whose dashboard this prompt then comes from.
    const hasKeyInForce = open && accountKeyOfChat(hub, open.id) === hub.getEffectiveApiKey();
    const isWriting = this.isWriting(open);
    if (hasKeyInForce && !isWriting && this.isUntouched(open)) return open;
    const project =
      hub.projects.find(({ id }) => id === hub.activeProjectId) ??
      findProjectByChatId(hub.projects, open?.id) ??
      hub.projects[0];
    return project
      ? hub.chatManager.createInProject(project.id, {}, { isBehind: isWriting, isAsked: false })
      : null;
  }

  /**
   * While the user writes, opening another chat would cut their sentence in two, and a run in this one would be steered
   * by it.
   */
  private isWriting(open: Chat | null): boolean {
    if (!open) return false;
    const { text, images } = readDraft(this.hub, open.id);
    return text.trim() !== '' || images.length > 0 || this.hub.messageEditor.isEditing(open);
  }

  /** A chat whose file hasn't been read may hold a whole conversation. */
  private isUntouched(chat: Chat): boolean {
    if (isUnwritableChat(chat) || this.hub.isChatProcessing(chat.id)) return false;
    return !chat.timeline?.some(({ type }) => type === 'user');
  }

  /** A model that the catalog doesn't know leaves the choice to the composer. */
  private resolveModel(model: unknown): SendOptions {
    const executionModel = findSavedModel(model);
    const executionProvider = executionModel && this.hub.getProviderForModel(executionModel);
    return executionModel && executionProvider ? { executionProvider, executionModel } : {};
  }

  private run(id: string, chat: Chat, prompt: string, choice: SendOptions, events: RunEvents): void {
    const earlier = this.jobs.get(chat.id);
    if (earlier) this.finish(earlier, 'stopped');
    const { executionProvider, executionModel } = choice;
    // The composer shows what the open chat runs on, and the next prompt there runs on the same.
    if (executionProvider && executionModel && isOnScreen(this.hub, chat.id))
      this.hub.selectModel(executionProvider, executionModel);
    if (!this.send(chat, prompt, choice)) {
      turnDown(events, "Quorvex couldn't start this run.", 'error');
      return;
    }
    const chatId = chat.id;
    this.jobs.set(chatId, { id, chatId, events, pendingEnd: null, sawOutput: false, errorSeen: false });
    this.openRuns.note({ id, chatId, end: null });
    events.report({ kind: 'status', text: 'running' });
  }

  private send(chat: Chat, prompt: string, choice: SendOptions): boolean {
    const promptId = this.hub.keepPrompt(chat.id, prompt);
    try {
      return this.hub.messageSender.sendContentToChat(prompt, chat, false, [], {
        ...choice,
        submittedAt: Date.now(),
        startsByItself: true,
        promptId,
      });
    } catch (error) {
      console.error('[REMOTE_PROMPT] Send failed:', error);
      return false;
    } finally {
      void this.hub.forgetOnceSaved(chat.id, [promptId]);
    }
  }

  private observe({ type, content, error }: Received<InboundFrame>, chatId: string | null): void {
    const job = this.jobs.get(chatId ?? '');
    if (!job) return;
    switch (type) {
      case MSG.AGENT_TEXT:
      case MSG.EMIT:
        this.noteOutput(job, readReply(content, 'text', 'message').trim());
        return;
      case MSG.ERROR:
        this.reportText(
          job,
          readReply(content, 'message', 'error', 'text').trim() || readTrimmedText(error) || 'Error',
        );
        job.errorSeen = true;
        this.scheduleEnd(job, 'error');
        return;
      case MSG.STOPPED:
        this.scheduleEnd(job, 'stopped');
        return;
      case MSG.DONE:
        if (job.errorSeen) this.scheduleEnd(job, 'error');
        else this.finish(job, 'done');
        return;
      default:
        if (this.hub.isChatProcessing(job.chatId)) this.cancelEnd(job);
    }
  }

  /** No retry follows an end without a frame, so there is nothing to wait for. */
  private noteEndWithoutFrame({ chatId, reason, text, byFrame }: TurnEnded): void {
    const job = this.jobs.get(chatId);
    if (!job || byFrame) return;
    if (text) this.reportText(job, text);
    this.finish(job, reason === 'stopped' ? 'stopped' : 'error');
  }

  private noteOutput(job: Job, text: string): void {
    if (!text) return;
    this.reportText(job, text);
    // Words that trail a turn's end are followed by no other end.
    if (!this.hub.isChatProcessing(job.chatId)) return;
    job.errorSeen = false;
    this.cancelEnd(job);
  }

  private reportText(job: Job, text: string): void {
    job.events.report({ kind: 'text', text: `${job.sawOutput ? '\n\n' : ''}${withoutKeys(this.hub, text)}` });
    job.sawOutput = true;
  }

  private scheduleEnd(job: Job, status: RunStatus): void {
    this.cancelEnd(job);
    const endTimer = this.surroundings.setTimer(() => {
      if (this.hub.isChatProcessing(job.chatId)) this.scheduleEnd(job, status);
      else this.finish(job, status);
    }, END_GRACE_MS);
    job.pendingEnd = { status, endTimer };
  }

  private cancelEnd(job: Job): void {
    this.surroundings.clearTimer(job.pendingEnd?.endTimer);
    job.pendingEnd = null;
  }

  private finish(job: Job, status: RunStatus): void {
    this.cancelEnd(job);
    this.jobs.delete(job.chatId);
    this.reportEnd(job, status);
  }

  private reportEnd({ id, chatId, events }: Pick<Job, 'id' | 'chatId' | 'events'>, end: RunStatus): void {
    this.openRuns.note({ id, chatId, end });
    events.report({ kind: 'status', text: end });
    void events.whenDelivered().then(() => this.openRuns.forget(id));
  }
}
