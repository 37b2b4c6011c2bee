/** The one entry for the frames of the helper: finds the chat that a frame belongs to and calls its handler. */
import type { MessageHandlerApi, OwedResend } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { Chat } from '../../core/records.ts';
import type { DispatchedFrame, InboundFrame, Received } from '../../protocol/frames.ts';
import { MSG } from '../../protocol/messages.ts';
import { DegenerationRecovery } from '../errors/degeneration.ts';
import {
  FreshSessionRecovery,
  invalidateClaudeFreshSessionAction,
  isClaudeFreshSessionActionReady,
} from '../errors/fresh-session.ts';
import { OwedResends } from '../errors/owed-resends.ts';
import { onError } from '../errors/turn-errors.ts';
import { onRemotePrompt } from '../remote/remote-prompt-frame.ts';
import { onDeadAir } from '../telemetry/dead-air.ts';
import { closeStrayRows } from '../turn-closing.ts';
import { onCommandOutput, onWorkingHint } from './activity.ts';
import { onBlenderImportProgress, onBlenderInstall, onBlenderPreview } from './blender.ts';
import {
  onChatImage,
  onClaudeSessionNotice,
  onPathMapping,
  onScriptSaveNotice,
  onSkillsNotice,
  onSourcecontrolState,
} from './chat-notes.ts';
import {
  createContext,
  type FrameContext,
  type FrameHandler,
  pickTargetChat,
  type Recoveries,
} from './frame-context.ts';
import { onLateTurnEnd } from './late-ends.ts';
import { onRenderGallery } from './picture-cards.ts';
import { isPlanRefusalBesideTurn } from './plan-refusal.ts';
import { onPlaytestEvent, onPlaytestResult, onPlaytestScript, onPlaytestScriptUpdate } from './playtest.ts';
import { onAgentText, onEmit, onSubagentText, onThinking } from './replies.ts';
import { onScriptDiff } from './script-diff.ts';
import { onSettingsUpdate } from './settings-update.ts';
import { onSteerAccepted, onSteerRejected } from './steer-answers.ts';
import { onStudioRestartNeeded } from './studio-restart.ts';
import { onContextWindowUsage, onQuorvexActionsCost, onQuorvexCreditsCost } from './turn-costs.ts';
import { onDone, onStopped } from './turn-end.ts';
import { UnloadedChats } from './unloaded-chats.ts';

/** Every type that the helper dispatches has its row. Frames of any other type change nothing. */
const HANDLER_BY_TYPE: Readonly<Record<DispatchedFrame['type'], FrameHandler | null>> = {
  [MSG.QUORVEX_ACTIONS_COST]: onQuorvexActionsCost,
  [MSG.QUORVEX_CREDITS_COST]: onQuorvexCreditsCost,
  [MSG.CONTEXT_WINDOW_USAGE]: onContextWindowUsage,
  [MSG.USAGE]: onContextWindowUsage,
  [MSG.WORKING_HINT]: onWorkingHint,
  [MSG.COMMAND_OUTPUT]: onCommandOutput,
  [MSG.BLENDER_PREVIEW]: onBlenderPreview,
  [MSG.BLENDER_IMPORT_PROGRESS]: onBlenderImportProgress,
  [MSG.BLENDER_INSTALL]: onBlenderInstall,
  [MSG.CHAT_IMAGE]: onChatImage,
  [MSG.RENDER_GALLERY]: onRenderGallery,
  [MSG.SCRIPT_SAVE_NOTICE]: onScriptSaveNotice,
  [MSG.SKILLS_NOTICE]: onSkillsNotice,
  [MSG.CLAUDE_SESSION_NOTICE]: onClaudeSessionNotice,
  [MSG.EMIT]: onEmit,
  [MSG.ERROR]: onError,
  [MSG.STEER_ACCEPTED]: onSteerAccepted,
  [MSG.STEER_REJECTED]: onSteerRejected,
  [MSG.DONE]: onDone,
  [MSG.STOPPED]: onStopped,
  [MSG.SCRIPT_DIFF]: onScriptDiff,
  [MSG.PATH_MAPPING]: onPathMapping,
  [MSG.SOURCECONTROL_STATE]: onSourcecontrolState,
  [MSG.SETTINGS_UPDATE]: onSettingsUpdate,
  [MSG.PLAYTEST_EVENT]: onPlaytestEvent,
  [MSG.PLAYTEST_SCRIPT]: onPlaytestScript,
  [MSG.PLAYTEST_SCRIPT_UPDATE]: onPlaytestScriptUpdate,
  [MSG.PLAYTEST_RESULT]: onPlaytestResult,
  [MSG.SUBAGENT_TEXT]: onSubagentText,
  [MSG.AGENT_TEXT]: onAgentText,
  [MSG.THINKING]: onThinking,

  [MSG.DEAD_AIR]: onDeadAir,
  [MSG.REMOTE_PROMPT]: onRemotePrompt,

  [MSG.STUDIO_RESTART_NEEDED]: onStudioRestartNeeded,

  // Plan mode is off for good: only stored chats hold its items.
  [MSG.PLAN_MODE_ENTER]: null,
  [MSG.ASK_USER_QUESTION]: null,
  [MSG.PLAN_MODE_EXIT]: null,
};
/**
 * A lookup in a map finds only the rows themselves, whereas a plain object would also answer to
 * inherited names such as `constructor`.
 */
const HANDLERS = new Map(Object.entries(HANDLER_BY_TYPE));

/**
 * Only these are checked for coming too late. `DEAD_AIR` confirms an end as well, but goes on to
 * its own handler.
 */
const TURN_ENDS: ReadonlySet<string> = new Set([MSG.DONE, MSG.STOPPED, MSG.ERROR]);

/** After one of these the helper runs no turn of the chat any more. */
const TURN_END_CONFIRMATIONS: ReadonlySet<string> = new Set([...TURN_ENDS, MSG.DEAD_AIR]);

/** Logs what comes in, by type and size. */
const DEBUG_WS: boolean = false;

/**
 * Takes each frame through the same steps: confirm an ended turn, pick the chat, wait until that
 * chat is loaded, then sort out late ends and call the handler. It lives as long as the hub's
 * conversation does and keeps the state that the recoveries need between frames.
 */
export class MessageHandler implements MessageHandlerApi {
  private readonly unloadedChats: UnloadedChats;
  private readonly owedResends: OwedResends;
  private readonly recoveries: Recoveries;

  /**
   * Both recoveries share one `OwedResends`, the same that the public methods below ask. With
   * separate ones, a resend owed by a recovery would be unknown to
   * `hasPendingClaudeMissingSessionRetry`.
   */
  constructor(private readonly hub: Hub) {
    this.unloadedChats = new UnloadedChats(hub);
    this.owedResends = new OwedResends(hub);
    this.recoveries = {
      freshSession: new FreshSessionRecovery(hub, this.owedResends),
      degeneration: new DegenerationRecovery(hub, this.owedResends),
    };
    hub.store.subscribe('modelSelection', () => {
      // The visible chat takes over provider and model after the selection.
      setTimeout(() => hub.messageRenderer.refreshClaudeFreshSessionButtons());
    });
  }

  /**
   * The order matters. Confirming the end and using up a late stop need only the id, so they
   * happen at once, even for a chat that isn't loaded. Everything that touches the chat's record
   * waits for `dispatch`.
   */
  handle(frame: InboundFrame): void {
    const { hub } = this;
    const msg: Received<InboundFrame> = frame;
    if (DEBUG_WS) console.log('Received:', msg.type, `~${JSON.stringify(msg).length} chars`);
    const sessionId = readText(msg.session_id).trim();
    if (sessionId && TURN_END_CONFIRMATIONS.has(msg.type)) {
      // Only a frame that names its chat confirms an end. One without an id may still be given to
      // the only running chat below, but that is a guess and confirms nothing.
      hub.messageSender.confirmTurnEnded(sessionId);
      // The page has already finished this stop itself. The frame is used up here: no handler runs
      // and no listener hears of it.
      if (hub.messageSender.consumeLocallyFinishedStop(sessionId, msg)) {
        console.log('[STOPPED] Ignoring late stop confirmation for chat already stopped locally:', sessionId);
        closeStrayRows(hub, sessionId);
        return;
      }
    }
    // With only `a` running, a frame without an id goes to `a`. With `a` and `b` running it gets
    // null, and is still dispatched: some handlers need no chat.
    const targetChatId = pickTargetChat(sessionId, hub.store.get('processingChatIds'));
    // Noted before the wait for loading, so a frame that is held back counts as activity from its
    // arrival.
    if (targetChatId) hub.statusManager.noteStreamActivity(targetChatId);
    // The context is made inside the callback, so `isOnTargetChat` tells which chat is on screen
    // when the handler runs, not when the frame came in.
    this.unloadedChats.handleOnceLoaded(targetChatId, () =>
      this.dispatch(createContext(hub, msg, targetChatId)),
    );
  }

  /**
   * Passes the frame to one receiver at most: plan mode, the late ends or the handler of its type.
   * The first two return early, so their frames are not announced to the listeners of turns.
   */
  private dispatch(ctx: FrameContext): void {
    const { hub } = this;
    const { msg, targetChatId } = ctx;
    // Must come before the handlers: an error frame that is picked out here would otherwise reach
    // `onError`, which ends the turn.
    if (targetChatId && isPlanRefusalBesideTurn(hub, targetChatId, ctx)) {
      hub.planModeManager.handlePlanModeResponseDesynced(targetChatId);
      return;
    }
    // Falsy when there is no chat, when the type ends no turn, or when the sender finds nothing
    // late about the frame. In each case the normal handler follows.
    const late =
      targetChatId && TURN_ENDS.has(msg.type) && hub.messageSender.findLateTurnEnd(targetChatId, msg);
    if (late) {
      // Takes the place of `onDone`, `onStopped` or `onError`, since the turn that the frame
      // speaks of has its end already.
      onLateTurnEnd(hub, ctx, this.recoveries, late);
      return;
    }
    // A type without a row and a row that holds null both end here with no call.
    HANDLERS.get(msg.type)?.(hub, ctx, this.recoveries);
    // Announced after the handler has run, so listeners find the chat as the handler left it.
    // Types without a handler are announced too; a remote prompt is not.
    if (msg.type !== MSG.REMOTE_PROMPT) hub.store.turns.announceFrame(msg, targetChatId);
  }

  oweResend(chatId: string, resend: OwedResend): boolean {
    return this.owedResends.owe(chatId, resend);
  }

  /**
   * A resend that is owed for another reason gives false, as does a chat that is owed none.
   */
  hasPendingClaudeMissingSessionRetry(chatId: string): boolean {
    return this.owedResends.get(chatId)?.reason === 'missing_session';
  }

  cancelClaudeMissingSessionRetry(chatId: string): boolean {
    return this.owedResends.cancel(chatId);
  }

  /**
   * The bare name in the body is the imported function, not this method, so the call doesn't
   * repeat itself. The method only adds the hub.
   */
  invalidateClaudeFreshSessionAction(chatId: string): void {
    invalidateClaudeFreshSessionAction(this.hub, chatId);
  }

  isClaudeFreshSessionActionReady(chat: Chat, requestId: string): boolean {
    return isClaudeFreshSessionActionReady(this.hub, chat, requestId);
  }
}
