/** Input that reaches the agent while its turn runs. */
import type { ExecutionSelection, SteerAnswer, SteerRejection } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { folderOfChat } from '../../core/project-of-chat.ts';
import type { Chat, ImageAttachment, TimelineItem } from '../../core/records.ts';
import { describeImageOnlyPrompt } from '../../core/text.ts';
import { findRunningTurnStart } from '../../timeline/turns/turns.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import type { PromptQueue } from './prompt-queue.ts';
import { SteerAttempts } from './steer-attempts.ts';
import { skillsFieldsFor } from './turn-frame.ts';
import type { TurnRecords } from './turn-records.ts';
import { NOT_CONNECTED } from './turn-start.ts';

/** The row of the step that still runs belongs below everything that the user has said. Whether it had to move. */
export function moveActiveStatusAfterLatestTurnInput(timeline: TimelineItem[]): boolean {
  // Finished rows are skipped; without an open one the index is -1.
  const index = timeline.findLastIndex((item) => item.type === 'status' && !item.finalized);
  // An open row from before the running turn belongs to an earlier one and stays where it is. A
  // row that is already last needs no move.
  if (index < findRunningTurnStart(timeline) || index === timeline.length - 1) return false;
  // With the row at 3 and a steer at 4, splice takes the row out, the steer slides to 3 and the
  // row returns at 4.
  timeline.push(...timeline.splice(index, 1));
  return true;
}

/**
 * Sends steers and settles them by the helper's answers. The attempts are the link between the
 * two: a steer is recorded once it is sent, and an answer is looked up there.
 */
export class Steering {
  private readonly attempts = new SteerAttempts();
  private steerRequestSequence = 0;

  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
    private readonly queue: PromptQueue,
  ) {}

  /**
   * The bubble is shown before the frame is sent. False means that the frame did not go out; the
   * chat then gets an error message and no attempt is recorded.
   */
  steerActiveTurn(
    content: string,
    images: ImageAttachment[],
    chat: Chat,
    execution: ExecutionSelection,
    submittedAt: number,
    itemId: string | undefined,
  ): boolean {
    const { hub } = this;
    const promptId = this.showSteer(content, images, chat, itemId);

    const { provider, model, useQuorvexCredits } = execution;
    // The counter itself rises only after a successful send, so a failed steer's number is used
    // again by the next.
    const requestId = `steer-${this.steerRequestSequence + 1}`;
    // The same stamp goes into the frame and the attempt, since an answer without a request id is
    // matched by it.
    const clientSentAtMs = this.turns.nextStamp();
    const sent = hub.wsManager.send({
      type: 'steer',
      session_id: chat.id,
      prompt: content,
      images,
      provider,
      model,
      use_quorvex_credits: useQuorvexCredits,
      bring_your_own_ai_subscription: !useQuorvexCredits,
      quorvex_credit_route_priority: useQuorvexCredits ? 'economy' : undefined,
      client_sent_at_ms: clientSentAtMs,
      request_id: requestId,
      steer_rejection_supported: true,
      ...skillsFieldsFor(hub, chat),
    });
    if (!sent) {
      hub.addErrorMessageToChat(NOT_CONNECTED, chat, isOnScreen(hub, chat.id));
      return false;
    }
    this.steerRequestSequence += 1;
    // Nothing is awaited between sending and this, so an arriving answer finds the attempt. It
    // keeps content and images because a rejection may have to queue them, and displayProvider,
    // not the provider of the frame, for that later turn.
    this.attempts.add({
      chatId: chat.id,
      requestId,
      clientSentAtMs,
      promptId,
      content,
      images,
      executionProvider: execution.displayProvider,
      executionModel: model,
      state: 'pending',
    });
    if (useQuorvexCredits) hub.quorvexHarness.warmParser();
    // The start is the moment of submitting if that lies after the running turn's start, otherwise
    // the stamp. With a turn begun at 1000, a prompt submitted at 1500 counts from 1500, but one
    // submitted at 900 counts from its stamp.
    hub.aiProviderAnalytics.startTurn({
      chatId: chat.id,
      turnId: `${chat.id}:steer:${requestId}`,
      provider,
      model,
      useQuorvexCredits,
      projectDir: folderOfChat(hub, chat.id),
      startedAt: submittedAt > (hub.processingStartedAt.get(chat.id) ?? 0) ? submittedAt : clientSentAtMs,
    });
    return true;
  }

  accepted(answer: SteerAnswer): boolean {
    const attempt = this.attempts.findPendingSteerAttempt(answer, Date.now());
    // Once removed, a repeated acceptance finds nothing and gives false.
    if (attempt) this.attempts.remove(attempt);
    return attempt !== null;
  }

  /** A steer that came too late opens the next turn, when the helper asks for that. */
  rejected(answer: SteerAnswer): SteerRejection {
    const attempt = this.attempts.findPendingSteerAttempt(answer, Date.now());
    if (!attempt) return { handled: false, queued: false, duplicate: false };
    // The first rejection has already decided; repeating it reports that outcome without queueing
    // the text twice.
    if (attempt.state !== 'pending') {
      return { handled: true, queued: attempt.state === 'queued', duplicate: true };
    }
    const { chatId, promptId, content, images, executionProvider, executionModel } = attempt;
    // True needs both the helper's request and a queue that takes the prompt.
    const queued =
      answer.queue_for_next_turn === true &&
      this.queue.add(chatId, {
        content,
        images,
        executionProvider,
        executionModel,
        // The steer's bubble stands in the timeline already.
        skipAddMessage: true,
        promptId,
      });
    attempt.state = queued ? 'queued' : 'rejected';
    // The chat may be gone by now, and then there is no bubble to mark.
    const bubble = this.hub.store.getChatById(chatId)?.timeline?.findLast(({ id }) => id === promptId);
    if (queued && bubble?.type === 'user') bubble.isQueued = true;
    // When the turn has ended before its steer was rejected, no later end would release the text.
    if (queued && !this.hub.isChatProcessing(chatId)) this.queue.releaseNext(chatId);
    return { handled: true, queued, duplicate: false };
  }

  /** Gives the id of its item. */
  private showSteer(
    content: string,
    images: ImageAttachment[],
    chat: Chat,
    id: string | undefined,
  ): string | undefined {
    const { hub } = this;
    hub.ensureTimelineForChat(chat);
    // A prompt of images alone gets a description as its visible text; the frame and the attempt
    // keep the empty content.
    const item = hub.messageRenderer.addToTimeline(
      {
        id,
        type: 'user',
        content: content || describeImageOnlyPrompt(images.length),
        images,
        bubbleVariant: 'steer',
      },
      chat,
    );
    // The new bubble was just appended below the open status row, so the row moves before anything
    // is drawn.
    moveActiveStatusAfterLatestTurnInput(chat.timeline ?? []);
    if (isOnScreen(hub, chat.id)) {
      hub.renderMessages();
      scrollChatMessagesToEnd({ force: true });
    }
    // A chat off the screen is not drawn, but its timeline has changed all the same.
    hub.projectManager.markChatDirty(chat.id);
    return item?.id;
  }
}
