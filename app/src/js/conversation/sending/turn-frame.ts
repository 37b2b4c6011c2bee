import type { KnownAccount } from '../../core/accounts.ts';
import type { TurnExecution, UnsentTurn } from '../../core/contracts/conversation.ts';
import type { SkillPromptFields } from '../../core/contracts/settings.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { findProjectByChatId, folderOfChat } from '../../core/project-of-chat.ts';
import type { Chat, ImageAttachment, Project } from '../../core/records.ts';
import { resolveCodexPlaytestExecutionModel } from '../../models/model-catalog.ts';
import {
  getExecutionSelection,
  getShownProvider,
  normalizeHistoryModelForProvider,
  resolveServiceTier,
} from './execution.ts';
import { buildHistory } from './history.ts';
import { resumeSession } from './session-resume.ts';

export interface TurnRequest {
  /** The account that the chat works under. */
  account: KnownAccount;
  prompt: string;
  messageIndex: number;
  images: readonly ImageAttachment[];
  execution: TurnExecution;
  /** The helper sets the provider's own history aside. */
  rewind: boolean;
}

function projectOf(hub: Hub, chat: Chat): Project | null {
  return findProjectByChatId(hub.projects, chat.id) ?? null;
}

export function projectIdForChat(hub: Hub, chat: Chat): string | null {
  return projectOf(hub, chat)?.id ?? hub.activeProjectId;
}

/** The skills of the chat's project, for a helper that takes them with each turn. */
export function skillsFieldsFor(hub: Hub, chat: Chat): SkillPromptFields | null {
  if (!hub.skillsManager.helperHasSkills()) return null;
  return hub.skillsManager.promptFieldsForProject(projectIdForChat(hub, chat));
}

/** The skills as a part of the prompt, for a helper that doesn't take them with each turn. */
function skillsPromptFor(hub: Hub, chat: Chat): string | undefined {
  return hub.skillsManager.inlinePromptFor(projectIdForChat(hub, chat))?.text;
}

type Instructions = Pick<UnsentTurn, 'custom_prompt' | keyof SkillPromptFields>;

/** The user's own prompts and the skills, in the form that the connected helper takes. */
function instructionsFor(hub: Hub, chat: Chat): Instructions {
  const texts = [hub.customPrompt, projectOf(hub, chat)?.customPrompt, skillsPromptFor(hub, chat)];
  return {
    custom_prompt: texts.filter(Boolean).join('\n\n') || undefined,
    ...skillsFieldsFor(hub, chat),
  };
}

/** A steer that was turned away has its bubble already, but is told only with its own turn. */
function withoutWaiting(hub: Hub, chat: Chat): Chat {
  const waiting = hub.messageQueues.get(chat.id)?.flatMap(({ promptId }) => promptId ?? []) ?? [];
  const timeline = chat.timeline?.filter(({ id }) => !waiting.includes(id)) ?? null;
  return waiting.length > 0 ? { ...chat, timeline } : chat;
}

/**
 * The composer shows what its next prompt really runs on. This turn may run on another model: its prompt has waited in the
 * queue while the user picked one.
 */
function fitComposer(hub: Hub, managed: boolean): void {
  const next = getExecutionSelection(hub, managed, hub.modelProvider ?? '', hub.selectedModel ?? '');
  if (hub.selectedModel !== next.model) hub.selectModel(getShownProvider(hub, next), next.model);
}

export function buildMessageForChat(hub: Hub, chat: Chat, request: TurnRequest): UnsentTurn {
  const { account, execution, messageIndex, images } = request;
  const route = { useQuorvexCredits: account.choices.useQuorvexCredits };
  const selection = getExecutionSelection(
    hub,
    route.useQuorvexCredits,
    execution.provider ?? hub.modelProvider ?? '',
    execution.model ?? hub.selectedModel ?? '',
  );
  const { provider, model, useQuorvexCredits } = selection;
  if (isOnScreen(hub, chat.id)) fitComposer(hub, useQuorvexCredits);

  const lastProvider = hub.normalizeModelProvider(execution.historyProvider ?? (chat.provider || provider));
  const historyProvider = useQuorvexCredits && lastProvider === 'quorvex' ? 'codex' : lastProvider;
  const lastModel = execution.historyModel ?? (chat.model || model);
  const resumed = resumeSession(chat, {
    provider,
    model,
    useQuorvexCredits,
    historyProvider,
    historyModel: normalizeHistoryModelForProvider(hub, useQuorvexCredits, historyProvider, lastModel),
    providerChanged: execution.providerChanged ?? false,
    modelChanged: execution.modelChanged ?? false,
  });
  const history = messageIndex > 1 ? buildHistory(withoutWaiting(hub, chat), provider) : [];
  const rewind = request.rewind && provider !== 'quorvex';
  if (rewind) console.log('[SESSION] Including the rewind flag');

  return {
    prompt: request.prompt,
    session_id: chat.id,
    provider,
    api_key: account.key,
    project_dir: folderOfChat(hub, chat.id) || undefined,
    model,
    reasoning_level: hub.getReasoningLevelForModel(model, route),
    service_tier: resolveServiceTier(hub, selection),
    message_index: messageIndex,
    auto_playtest: account.choices.autoPlaytest,
    use_quorvex_credits: useQuorvexCredits,
    bring_your_own_ai_subscription: !useQuorvexCredits,
    claude_api_proxy_enabled: provider === 'claude' ? hub.isClaudeAPIProxyEnabled() : undefined,
    quorvex_credit_route_priority: useQuorvexCredits ? hub.getQuorvexCreditsRoutePriority() : undefined,
    codex_playtest_subagent_model:
      provider === 'codex'
        ? resolveCodexPlaytestExecutionModel(hub.getEffectiveCodexPlaytestSubagentModelPreference(route))
        : undefined,
    ...resumed,
    sourcecontrol_state: chat.sourcecontrolState,
    images: images.length > 0 ? [...images] : undefined,
    ...instructionsFor(hub, chat),
    messages: history.length > 0 ? history : undefined,
    rewind: rewind || undefined,
  };
}
