/**
 * The page's settings and small caches in local storage. The key strings are user data and never change. Booleans are
 * "true" and "false", one-way flags "1", records JSON text.
 */
import { parseJson } from './outside-values.ts';

export const KEYS = Object.freeze({
  // identity and session
  /**
   * The page only reads this one: a key that an earlier installation left here moves into protected storage at start.
   */
  apiKey: 'quorvex_api_key',
  activeChat: 'quorvex_active_chat',
  activeProject: 'quorvex_active_project',
  projects: 'quorvex_projects',
  /** Which of them were last given an account key of their own, and which have lost it: on disk before the stored tree. */
  projectsWithOwnKey: 'quorvex_projects_with_own_key',
  chats: 'quorvex_chats',
  promptStash: 'quorvex_prompt_stash',
  dashboardRuns: 'quorvex_dashboard_runs',

  // model and provider selection
  modelProvider: 'quorvex_model_provider',
  selectedModel: 'quorvex_selected_model',
  /** The chat for which the user has picked it. */
  modelPickedFor: 'quorvex_model_picked_for',
  useQuorvexCredits: 'quorvex_use_quorvex_credits',
  creditsRoutePriority: 'quorvex_credits_route_priority',
  codexFastMode: 'quorvex_codex_fast_mode',
  quorvexCreditsFastMode: 'quorvex_credits_fast_mode',
  codexPlaytestSubagentModel: 'quorvex_codex_playtest_subagent_model',
  aiModeUserChoice: 'quorvex_ai_mode_user_choice',
  /** Always the inverse of `useQuorvexCredits`. */
  byoSubscription: 'quorvex_byo_subscription',
  /** Digest of the key whose choices the keys above hold; empty for nobody's. */
  accountOnScreen: 'quorvex_account_on_screen',
  /** The last known choices of every account, by the digest of its key. */
  accountChoices: 'quorvex_account_choices_v1',
  /** By the same digest, what the edge doesn't hold of them yet. */
  unsavedAccountChanges: 'quorvex_unsaved_account_changes',

  // behaviour
  autoPlaytest: 'quorvex_auto_playtest',
  autoPlaytestUserSet: 'quorvex_auto_playtest_user_set',
  discordRpcEnabled: 'quorvex_discord_rpc_enabled',
  addMcpServer: 'quorvex_add_mcp_server',
  renderStyle: 'quorvex_render_style',
  mcpServers: 'quorvex_mcp_servers',
  /** The prefix of several names: ":" and an account id follow. */
  skills: 'quorvex_skills',
  skillsBuiltins: 'quorvex_skills_builtins',
  halfWrittenSkill: 'quorvex_half_written_skill',
  halfWrittenMcpServer: 'quorvex_half_written_mcp_server',
  halfWrittenPrompt: 'quorvex_half_written_prompt',
  /** The prefix of several names: ":" and a project id follow. */
  halfWrittenProjectPrompt: 'quorvex_half_written_project_prompt',
  customPrompt: 'quorvex_custom_prompt',
  /** The helper's storage, which has the durable copy, has yet to take it. */
  customPromptWaits: 'quorvex_custom_prompt_waits',
  diffTheme: 'quorvex_diff_theme',
  sidebarCollapsed: 'quorvex_sidebar_collapsed',
  taskCompletionNotifications: 'quorvex_task_completion_notifications',
  taskCompletionSound: 'quorvex_task_completion_sound',

  // setup and onboarding
  onboardingComplete: 'quorvex_onboarding_complete',
  setupProvider: 'quorvex_setup_provider',
  pluginSetupSeen: 'quorvex_plugin_setup_seen',
  advancedInputSetupSeen: 'quorvex_advanced_input_setup_seen',
  providerAcknowledged: 'quorvex_provider_acknowledged',
  anthropicAcknowledged: 'quorvex_anthropic_acknowledged',
  studioRestartPromptSeen: 'quorvex_studio_restart_prompt_seen',

  // announcements
  astraAnnouncementShown: 'quorvex_astra_announcement_shown',
  fable51AnnouncementShown: 'quorvex_fable51_announcement_shown',
  fable5AnnouncementShown: 'quorvex_fable5_announcement_shown',
  opus5AnnouncementShown: 'quorvex_opus5_announcement_shown',
  gpt55AnnouncementShown: 'quorvex_gpt55_announcement_shown',
  opus47AnnouncementShown: 'quorvex_opus47_announcement_shown',
  opus48AnnouncementShown: 'quorvex_opus48_announcement_shown',
});

type Listener = (key: string, value: string | null) => void;
let tellChange: Listener = () => {};

/** The one listener hears of every change by this page; null stands for a deletion. */
export function followStorage(listener: Listener): void {
  tellChange = listener;
}

/** Null for an absent key, and when the storage can't be read. */
export function getRaw(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function storedKeys(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return [];
  }
}

export function getBool(key: string): boolean {
  return getRaw(key) === 'true';
}

/** The fallback for an absent key and for text that isn't JSON. What comes back is for the caller to check. */
export function getJSON(key: string, fallback: unknown): unknown {
  const text = getRaw(key);
  return text === null ? fallback : parseJson(text, fallback);
}

/** A choice that the storage refuses still holds for this run, so the refusal is only logged. */
export function set(key: string, value: string | boolean): void {
  try {
    write(key, String(value));
  } catch (error) {
    console.warn(`[STORAGE] Could not store ${key}:`, error);
  }
}

/** Throws when the storage refuses the write: a record may be too large, and its owner must know. */
export function setJSON(key: string, value: unknown): void {
  write(key, JSON.stringify(value));
}

function write(key: string, text: string): void {
  localStorage.setItem(key, text);
  tellChange(key, text);
}

export function remove(key: string): void {
  try {
    localStorage.removeItem(key);
    tellChange(key, null);
  } catch (error) {
    console.warn(`[STORAGE] Could not remove ${key}:`, error);
  }
}

/** Where the reasoning level chosen for a model is kept: on the user's own subscription, or on the managed route. */
export function reasoningLevelKey(modelId: string, { credits = false } = {}): string {
  return `quorvex_reasoning_level_${credits ? 'credits_' : ''}${modelId}`;
}
