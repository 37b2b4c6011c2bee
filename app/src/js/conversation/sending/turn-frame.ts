import type { TurnExecution, UnsentTurn } from '../../core/contracts/conversation.ts';
import type { SkillPromptFields } from '../../core/contracts/settings.ts';
import type { Hub } from '../../core/hub.ts';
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
  prompt: string;
  messageIndex: number;
  images: readonly ImageAttachment[];
  execution: TurnExecution;
  /** The helper sets the provider's own history aside. */
  rewind: boolean;
}

function projectOf(app: Hub, chat: Chat): Project | null {
  return app.projects.find(({ chats }) => chats.some(({ id }) => id === chat.id)) ?? null;
}

export function projectIdForChat(app: Hub, chat: Chat): string | null {
  return projectOf(app, chat)?.id ?? app.activeProjectId;
}

/** The skills of the chat's project, for a helper that takes them with each turn. */
export function skillsFieldsFor(app: Hub, chat: Chat): SkillPromptFields | null {
  if (!app.skillsManager.helperHasSkills()) return null;
  return app.skillsManager.promptFieldsForProject(projectIdForChat(app, chat));
}

/** For a helper that doesn't. */
function skillsPromptFor(app: Hub, chat: Chat): string | undefined {
  return app.skillsManager.inlinePromptFor(projectIdForChat(app, chat))?.text;
}

function customPromptFor(app: Hub, chat: Chat, project: Project | null): string | undefined {
  const texts = [app.customPrompt, project?.customPrompt, skillsPromptFor(app, chat)];
  return texts.filter(Boolean).join('\n\n') || undefined;
}

export function buildMessageForChat(app: Hub, chat: Chat, request: TurnRequest): UnsentTurn {
  const { execution, messageIndex, images } = request;
  const project = projectOf(app, chat);
  const selection = getExecutionSelection(
    app,
    execution.provider ?? app.modelProvider ?? '',
    execution.model ?? app.selectedModel ?? '',
  );
  const { provider, model, useQuorvexCredits } = selection;
  // The composer shows what the visible chat really runs on.
  if (app.store.get('activeChatId') === chat.id && app.selectedModel !== model) {
    app.selectModel(getShownProvider(app, selection), model);
  }

  const lastProvider = app.normalizeModelProvider(execution.historyProvider ?? (chat.provider || provider));
  const historyProvider = useQuorvexCredits && lastProvider === 'quorvex' ? 'codex' : lastProvider;
  const lastModel = execution.historyModel ?? (chat.model || model);
  const resumed = resumeSession(chat, {
    provider,
    model,
    useQuorvexCredits,
    historyProvider,
    historyModel: normalizeHistoryModelForProvider(app, historyProvider, lastModel),
    providerChanged: execution.providerChanged ?? false,
    modelChanged: execution.modelChanged ?? false,
  });
  const history = messageIndex > 1 ? buildHistory(chat, provider) : [];
  const rewind = request.rewind && provider !== 'quorvex';
  if (rewind) console.log('[SESSION] Including the rewind flag');

  return {
    prompt: request.prompt,
    session_id: chat.id,
    provider,
    api_key: project ? project.apiKey || app.apiKey : app.getEffectiveApiKey(),
    project_dir: (project ? project.workingDir : app.projectDir) || undefined,
    model,
    reasoning_level: app.getReasoningLevelForModel(model),
    service_tier: resolveServiceTier(app, provider, model),
    message_index: messageIndex,
    auto_playtest: app.autoPlaytest,
    use_quorvex_credits: useQuorvexCredits,
    bring_your_own_ai_subscription: !useQuorvexCredits,
    claude_api_proxy_enabled: provider === 'claude' ? app.isClaudeAPIProxyEnabled() : undefined,
    quorvex_credit_route_priority: useQuorvexCredits ? app.getQuorvexCreditsRoutePriority() : undefined,
    codex_playtest_subagent_model:
      provider === 'codex'
        ? resolveCodexPlaytestExecutionModel(app.getEffectiveCodexPlaytestSubagentModelPreference())
        : undefined,
    ...resumed,
    sourcecontrol_state: chat.sourcecontrolState,
    images: images.length > 0 ? [...images] : undefined,
    custom_prompt: customPromptFor(app, chat, project),
    ...skillsFieldsFor(app, chat),
    messages: history.length > 0 ? history : undefined,
    rewind: rewind || undefined,
  };
}
