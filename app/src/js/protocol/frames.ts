/**
 * Every frame of the helper's socket: one JSON object per text frame, `InboundFrame` from the helper to the page,
 * `OutboundFrame` from the page to the helper. The types say what a sound peer sends; a frame that has just arrived is
 * `Received`, whose fields are unchecked.
 */
import type {
  ImageAttachment,
  ProviderId,
  ReasoningLevel,
  RoutePriority,
  ScriptType,
} from '../core/records.ts';
import type { MSG } from './messages.ts';

/** The payload of an inbound frame: JSON text as a rule, an object now and then. */
type Payload<Content extends object> = string | Content;

/** Some helpers write numbers as text. */
type NumberOrText = number | string;

// ---- records inside frames

type Image = ImageAttachment;

/** A skill as it goes to the helper. */
export interface PromptSkill {
  slug: string;
  name: string;
  description: string;
  /** Only enabled skills go to the helper. */
  enabled: true;
  builtin: boolean;
  /** Relative path to text, `SKILL.md` always among them. */
  files: Record<string, string>;
}

interface McpServerBase {
  /** 1 to 32 of a–z, 0–9 and _, no _ at either end. */
  name: string;
  enabled: boolean;
}

export interface ObsidianMcpServer extends McpServerBase {
  preset: 'obsidian';
  vault_path: string;
  read_only: boolean;
}

export interface HttpMcpServer extends McpServerBase {
  type: 'http';
  url: string;
  headers?: Record<string, string>;
}

export interface StdioMcpServer extends McpServerBase {
  type: 'stdio';
  command: string;
  args: string[];
  env?: Record<string, string>;
}

export type McpServer = ObsidianMcpServer | HttpMcpServer | StdioMcpServer;

/** What a turn's end tells of the provider's session. An absent field keeps what the chat has stored. */
export interface SessionFields {
  claude_session_id?: string;
  turn_checkpoints?: Record<string, unknown>;
  /** Null clears the stored thread. */
  codex_thread_id?: string | null;
  has_history?: boolean;
  /** Set only after a Codex compact. */
  context_reset?: boolean;
}

type CheckpointMap = Record<string, unknown>;

/** Script path to the pending state that the helper keeps of it. */
type SourcecontrolState = Record<string, Record<string, unknown>>;

// ---- helper to page

/** Belongs to a chat. Without `session_id` it goes to the only running chat, if there is just one. */
interface ChatFrame {
  session_id?: string;
}

interface TurnEndFrame extends ChatFrame, SessionFields {
  /** The stamp of the turn that it ends. */
  client_sent_at_ms: number;
}

interface DoneFrame extends TurnEndFrame {
  type: 'done';
}

interface StoppedFrame extends TurnEndFrame {
  type: 'stopped';
}

type HelperErrorCode = 'codex_auth_expired' | 'claude_session_not_found';

/** The text to show: `message` of the content, else its `error`, else the outer `error`. */
interface ErrorFrame extends ChatFrame, SessionFields {
  type: 'error';
  /** Absent on an error that doesn't end the turn. */
  client_sent_at_ms?: number;
  content?: Payload<{ message?: string; error?: string; code?: string }>;
  error?: string;
  error_code?: HelperErrorCode;
}

interface DeadAirDiagnostics {
  last_method?: string;
  last_item_type?: string;
  last_event_scope?: 'parent' | 'child' | 'other' | 'unknown';
  turn_elapsed_ms?: number;
  last_item_age_ms?: number;
  last_completed_age_ms?: number;
  notification_count?: number;
  child_notification_count?: number;
}

/** Comes before the frame that ends the turn. */
interface DeadAirFrame extends ChatFrame {
  type: 'dead_air';
  content: Payload<{
    budget_ms: number;
    silence_ms: number;
    open_items: number;
    awaiting_stream_retry: boolean;
    reasoning_level: string;
    model?: string;
    diagnostics?: DeadAirDiagnostics;
  }>;
}

interface SteerAcceptedFrame extends ChatFrame {
  type: 'steer_accepted';
  request_id: string;
  /** The steer's own stamp, not the turn's. */
  client_sent_at_ms: number;
}

interface SteerRejectedFrame extends ChatFrame {
  type: 'steer_rejected';
  request_id: string;
  /** The steer's own stamp, not the turn's. */
  client_sent_at_ms: number;
  queue_for_next_turn: boolean;
  error?: string;
  session_processing?: boolean;
}

interface AgentTextFrame extends ChatFrame {
  type: 'agent_text';
  content: Payload<{ text: string }>;
}

interface SubagentTextFrame extends ChatFrame {
  type: 'subagent_text';
  content: Payload<{ text: string }>;
}

interface EmitFrame extends ChatFrame {
  type: 'emit';
  content: Payload<{ message?: string; text?: string }>;
}

interface ThinkingFrame extends ChatFrame {
  type: 'thinking';
  content: Payload<{
    item_id: string;
    summary_index?: number;
    /** The whole part so far. */
    text: string;
    completed?: boolean;
    delta?: string;
  }>;
}

interface WorkingHintFrame extends ChatFrame {
  type: 'working_hint';
  content: Payload<{ label: string; detail?: string; command?: string }>;
}

interface CommandOutputFrame extends ChatFrame {
  type: 'command_output';
  /** In full, where the hint may have cut it. */
  command: string;
  output: string;
}

interface PlaytestEventFrame extends ChatFrame {
  type: 'playtest_event';
  event: 'start' | 'stop';
  /** Comes with "stop" only. */
  message?: string;
}

interface PlaytestScriptFrame extends ChatFrame {
  type: 'playtest_script';
  scriptId?: string;
  runContext: 'server' | 'client';
  code: string;
}

interface PlaytestScriptUpdateFrame extends ChatFrame {
  type: 'playtest_script_update';
  scriptId: string;
  /** Absolute paths. */
  screenshots: { path: string; filename?: string }[];
}

interface PlaytestResultFrame extends ChatFrame {
  type: 'playtest_result';
  content?: Payload<{ message?: string }>;
  message?: string;
}

/** Own-subscription turns. */
interface ActionsCostFrame extends ChatFrame {
  type: 'quorvex_actions_cost';
  cost: NumberOrText;
}

interface CreditsCharge {
  credits_charged?: NumberOrText;
  creditsCharged?: NumberOrText;
  /** Ties a late charge to its turn. */
  message_index?: number;
}

/** Managed turns. The charge stands at the top level or in the content. */
interface CreditsCostFrame extends ChatFrame, CreditsCharge {
  type: 'quorvex_credits_cost';
  content?: Payload<CreditsCharge>;
}

/** Camel case is accepted for every field. */
interface ContextUsageReading {
  provider?: 'codex' | 'claude';
  model?: string;
  source?: string;
  used_tokens: number;
  compacts_automatically?: boolean;
  max_tokens?: number;
  context_window?: number;
  total_processed_tokens?: number;
  updated_at?: number;
  max_output_tokens?: number;
  input_tokens?: number;
  cached_input_tokens?: number;
  output_tokens?: number;
  reasoning_output_tokens?: number;
  last_used_tokens?: number;
  last_input_tokens?: number;
  last_cached_input_tokens?: number;
  last_output_tokens?: number;
  last_reasoning_output_tokens?: number;
  cache_creation_input_tokens?: number;
  cache_read_input_tokens?: number;
  tool_uses?: number;
  duration_ms?: number;
}

interface ContextUsageFrame extends ChatFrame {
  /** `usage` is the older name. */
  type: 'context_window_usage' | 'usage';
  content: Payload<ContextUsageReading>;
}

export interface DiffLine {
  type: 'added' | 'removed' | 'context' | 'separator';
  lineNum?: number;
  content?: string;
}

interface ScriptDiffFrame extends ChatFrame {
  type: 'script_diff';
  /** `game.ServerScriptService.Foo` */
  path: string;
  fileName?: string;
  localPath?: string;
  isFileSync?: boolean;
  scriptType?: ScriptType;
  /** Both contents are whole files; the original of a new one is empty. */
  originalContent: string;
  editedContent: string;
  diff: DiffLine[];
  /** Counts the chat's user messages from 0, where `message_index` counts from 1. */
  chatMessageIndex: number;
  messageId?: string;
}

interface PathMappingFrame extends ChatFrame {
  type: 'path_mapping';
  localPath: string;
  gamePath: string;
  scriptType: ScriptType;
}

interface SourcecontrolStateFrame extends ChatFrame {
  type: 'sourcecontrol_state';
  scriptPath: string;
  /** Removes the entry. */
  action?: 'delete';
  mapping?: Record<string, unknown>;
}

interface ChatImageFrame extends ChatFrame {
  type: 'chat_image';
  path: string;
  caption?: string;
  source?: 'blender' | 'studio';
  width?: number;
  height?: number;
  /** Name of the effect whose preview sheet the picture joins. */
  vfx_sheet?: string;
  /** Seconds, 0 to 600. */
  vfx_time?: number;
  view?: 'iso' | 'front' | 'back' | 'left' | 'right' | 'top';
}

interface GalleryImage {
  path: string;
  name?: string;
  width?: number;
  height?: number;
  asset_id?: string;
  upload_error?: string;
}

/** Sent again with the same id once the pictures are uploaded. */
interface RenderGalleryFrame extends ChatFrame {
  type: 'render_gallery';
  gallery_id: string;
  title?: string;
  dir?: string;
  images: GalleryImage[];
}

export interface BlenderPreviewFrame extends ChatFrame {
  type: 'blender_preview';
  path: string;
  objects: number;
  tool: 'import' | 'rig' | 'run_python';
  name?: string;
}

export interface BlenderImportProgressFrame {
  type: 'blender_import_progress';
  session_id: string;
  phase: string;
  done: number;
  total: number;
  objects: number;
  text: string;
}

/** No chat. */
interface BlenderInstallFrame {
  type: 'blender_install';
  content: Payload<{
    state: 'downloading' | 'verifying' | 'extracting' | 'ready' | 'error';
    version?: string;
    received?: number;
    total?: number;
    error?: string;
  }>;
}

/** No chat. */
interface StudioRestartNeededFrame {
  type: 'studio_restart_needed';
  content: Payload<{
    reason: 'flags_enabled' | 'upload_blocked' | 'beta_off';
    platform?: string;
    upload?: 'images';
  }>;
}

interface ScriptSaveNoticeFrame extends ChatFrame {
  type: 'script_save_notice';
  content: Payload<{
    state: 'saved' | 'unsaved';
    text: string;
    scripts?: { path: string; reason: string }[];
  }>;
}

interface SkillsNoticeFrame extends ChatFrame {
  type: 'skills_notice';
  content: Payload<{ text: string; skills?: string[]; reason?: string }>;
}

interface ClaudeSessionNoticeFrame extends ChatFrame {
  type: 'claude_session_notice';
  /** The reason "claude_session_not_found" makes the chat forget its session. */
  content: Payload<{ reason?: string; text?: string }>;
}

interface PushedSettings {
  autoPlaytest?: boolean;
  use_quorvex_credits?: boolean;
}

/** No chat. */
interface SettingsUpdateFrame {
  type: 'settings_update';
  settingsValues?: PushedSettings;
  /** Older name. */
  settings?: PushedSettings;
}

/** No chat. */
interface RemotePromptFrame {
  type: 'remote_prompt';
  /** 1 to 100 of A–Z, a–z, 0–9, _ and -. */
  id: string;
  prompt: string;
  model?: string;
}

interface PlanModeEnterFrame extends ChatFrame {
  type: 'plan_mode_enter';
}

interface UserQuestion {
  header: string;
  question: string;
  options: { label: string; description: string }[];
  multiSelect: boolean;
}

interface AskUserQuestionFrame extends ChatFrame {
  type: 'ask_user_question';
  tool_use_id: string;
  content: Payload<{ questions: UserQuestion[] }>;
}

interface PlanModeExitFrame extends ChatFrame {
  type: 'plan_mode_exit';
  content: Payload<{ plan_text: string }>;
}

// ---- the shell harness: the helper asks for a command line, the page asks back for the files it touches

export interface HarnessRequestFrame {
  type: 'quorvex_harness_request';
  request_id: string;
  /** A Bash command line. */
  command: string;
  workdir: string;
  /** 1,000 to 120,000; 30,000 when absent. */
  timeout_ms?: number;
  /** Up to 16 MiB for each stream; 1 MiB when absent. */
  max_output_bytes?: number;
}

/** Absent on a response: the interpreter could not be loaded. */
interface HarnessRunFields {
  duration_ms: number;
  timed_out: boolean;
  truncated: boolean;
}

export interface HarnessResponseFrame extends Partial<HarnessRunFields> {
  type: 'quorvex_harness_response';
  request_id: string;
  stdout: string;
  stderr: string;
  exit_code: number;
  error: string;
}

interface HarnessFsRequestBase {
  type: 'quorvex_harness_fs_request';
  /** The harness request on whose behalf the operation runs. */
  request_id: string;
  fs_request_id: string;
  workdir: string;
  /** Relative to `workdir`, or absolute. */
  path: string;
}

/** What each file operation needs beside its path. */
export interface HarnessFsOperations {
  read_file: object;
  write_file: { content: string; append: boolean };
  list_dir: object;
  stat: object;
  mkdir: { recursive: boolean };
  delete_path: { recursive: boolean };
  rename: { target_path: string };
  touch: object;
}

export type HarnessFsOperation = keyof HarnessFsOperations;

type HarnessFsRequestFrame = {
  [Operation in HarnessFsOperation]: HarnessFsRequestBase & {
    operation: Operation;
  } & HarnessFsOperations[Operation];
}[HarnessFsOperation];

export interface HarnessDirEntry {
  name: string;
  path: string;
  is_dir: boolean;
}

export interface HarnessFsResults {
  read_file: { content: string };
  write_file: object;
  list_dir: { entries: HarnessDirEntry[] };
  /** A missing path is no error. */
  stat: { exists: boolean; is_dir: boolean; size: number; path: string };
  mkdir: object;
  delete_path: object;
  rename: object;
  touch: object;
}

interface HarnessFsResponseBase {
  type: 'quorvex_harness_fs_response';
  fs_request_id: string;
  /** When this isn't empty, the operation failed, and the fields of its result are missing. */
  error?: string;
}

export type HarnessFsResponseFrame = HarnessFsResponseBase &
  Partial<HarnessFsResults['read_file'] & HarnessFsResults['list_dir'] & HarnessFsResults['stat']>;

// ---- all that the page may receive

/** The frames that the message handler dispatches. */
export type DispatchedFrame =
  | ActionsCostFrame
  | AgentTextFrame
  | AskUserQuestionFrame
  | BlenderImportProgressFrame
  | BlenderInstallFrame
  | BlenderPreviewFrame
  | ChatImageFrame
  | ClaudeSessionNoticeFrame
  | CommandOutputFrame
  | ContextUsageFrame
  | CreditsCostFrame
  | DeadAirFrame
  | DoneFrame
  | EmitFrame
  | ErrorFrame
  | PathMappingFrame
  | PlanModeEnterFrame
  | PlanModeExitFrame
  | PlaytestEventFrame
  | PlaytestResultFrame
  | PlaytestScriptFrame
  | PlaytestScriptUpdateFrame
  | RemotePromptFrame
  | RenderGalleryFrame
  | ScriptDiffFrame
  | ScriptSaveNoticeFrame
  | SettingsUpdateFrame
  | SkillsNoticeFrame
  | SourcecontrolStateFrame
  | SteerAcceptedFrame
  | SteerRejectedFrame
  | StoppedFrame
  | StudioRestartNeededFrame
  | SubagentTextFrame
  | ThinkingFrame
  | WorkingHintFrame;

export type InboundFrame = DispatchedFrame | HarnessRequestFrame | HarnessFsResponseFrame;

/** A value of `MSG`: the key of a handler in the dispatch table. */
type InboundType = (typeof MSG)[keyof typeof MSG];

/** The frame of one type, as a sound helper sends it. */
export type FrameOf<Type extends InboundFrame['type']> = Extract<InboundFrame, { type: Type }>;

/** A frame as it arrived: its type is known, every other field is there or not and holds anything. */
export type Received<Frame extends { type: string }> = Readonly<
  Pick<Frame, 'type'> & { [Field in Exclude<AnyKeyOf<Frame>, 'type'>]?: unknown }
>;

type AnyKeyOf<Union> = Union extends unknown ? keyof Union : never;

// ---- page to helper

export type HistoryMessage = { role: 'user' | 'assistant'; content: string };

/** What a turn and a compact have in common. */
export interface TurnFields {
  prompt: string;
  session_id: string;
  /** "codex" for every managed turn. */
  provider: ProviderId;
  /** May be empty. */
  api_key: string;
  project_dir?: string;
  model: string;
  reasoning_level: ReasoningLevel;
  service_tier?: 'priority' | 'fast';
  /** The chat's user messages up to this one, steers included, so the first is 1. */
  message_index: number;
  auto_playtest: boolean;
  /** The managed route. */
  use_quorvex_credits: boolean;
  bring_your_own_ai_subscription: boolean;
  /** Claude only. */
  claude_api_proxy_enabled?: boolean;
  /** Managed route only. */
  quorvex_credit_route_priority?: RoutePriority;
  /** Codex only. */
  codex_playtest_subagent_model?: string;
  claude_session_id?: string;
  codex_thread_id?: string;
  has_history: boolean;
  turn_checkpoints?: CheckpointMap;
  sourcecontrol_state?: SourcecontrolState;
  images?: Image[];
  custom_prompt?: string;
  skills?: PromptSkill[];
  /** SHA-256 of the canonical JSON of `skills`, empty while it is being computed. */
  skills_fingerprint?: string;
  /** History from which the helper can rebuild the session. */
  messages?: HistoryMessage[];
  rewind?: true;
  client_sent_at_ms: number;
}

/** The one frame without a type: the helper runs what has none as a turn. */
export interface OutboundUserMessage extends TurnFields {
  type?: never;
}

interface CompactFrame extends TurnFields {
  type: 'compact';
  prompt: '/compact';
}

interface SteerFrame {
  type: 'steer';
  session_id: string;
  /** Empty for a steer of images alone. */
  prompt: string;
  images: Image[];
  provider: ProviderId;
  model: string;
  use_quorvex_credits: boolean;
  bring_your_own_ai_subscription: boolean;
  quorvex_credit_route_priority?: 'economy';
  client_sent_at_ms: number;
  /** "steer-1", "steer-2", … */
  request_id: string;
  /** Tells the helper that the page understands `steer_accepted` and `steer_rejected`. */
  steer_rejection_supported: true;
  skills?: PromptSkill[];
  skills_fingerprint?: string;
}

interface StopFrame {
  type: 'stop';
  session_id: string;
}

interface DeleteSessionFrame {
  type: 'delete_session';
  session_id: string;
}

interface PrewarmFrame {
  type: 'prewarm';
  session_id: string;
  provider: 'codex';
  api_key: string;
  model: string;
  message_index: 1;
  use_quorvex_credits: boolean;
  bring_your_own_ai_subscription: boolean;
  quorvex_credit_route_priority?: RoutePriority;
  codex_playtest_subagent_model: string;
  sourcecontrol_state?: SourcecontrolState;
}

interface SetApiKeyFrame {
  type: 'set_api_key';
  /** Empty: none. */
  api_key: string;
}

interface DiscordPresenceFrame {
  type: 'discord_presence';
  discord_rpc_enabled: boolean;
  provider: ProviderId;
  model: string;
  model_label: string;
}

interface SetAddQuorvexMcpServerFrame {
  type: 'set_add_quorvex_mcp_server';
  add_quorvex_mcp_server: boolean;
  api_key: string;
}

/** Holds only what differs from the style's defaults: all off for "clean", all on for the others. */
export interface RenderStyle {
  style: 'standard' | 'ultrabright' | 'clean';
  lighting?: 'bright' | 'pristine' | 'studio' | 'soft' | 'rim' | 'flat';
  outline?: boolean;
  halo?: boolean;
  sparkles?: boolean;
  glow?: boolean;
  gloss?: boolean;
}

export interface SetRenderStyleFrame {
  type: 'set_render_style';
  render_style: RenderStyle;
}

/** Sent only to a helper that has answered the question for Obsidian vaults. */
export interface SetMcpServersFrame {
  type: 'set_mcp_servers';
  /** The whole list, 0 to 20. */
  mcp_servers: McpServer[];
}

/** Sent only to a helper whose features list `skills_v1`. */
export interface SetSkillsFrame {
  type: 'set_skills';
  /** The whole list, by `slug`. */
  skills: PromptSkill[];
}

export interface AskUserAnswerFrame {
  type: 'ask_user_answer';
  session_id: string;
  tool_use_id: string;
  /** Empty: cancelled. */
  answers: Record<string, string>;
}

export interface PlanModeResponseFrame {
  type: 'plan_mode_response';
  session_id: string;
  action: 'approve' | 'reject';
  feedback?: string;
}

/** The outbound frames with a type. */
type TypedOutboundFrame =
  | AskUserAnswerFrame
  | CompactFrame
  | DeleteSessionFrame
  | DiscordPresenceFrame
  | HarnessFsRequestFrame
  | HarnessResponseFrame
  | PlanModeResponseFrame
  | PrewarmFrame
  | SetAddQuorvexMcpServerFrame
  | SetApiKeyFrame
  | SetMcpServersFrame
  | SetRenderStyleFrame
  | SetSkillsFrame
  | SteerFrame
  | StopFrame;

export type OutboundFrame = OutboundUserMessage | TypedOutboundFrame;

// ---- the table and the frames name the same types; a difference breaks the build here

type Same<A, B> = [A] extends [B] ? ([B] extends [A] ? true : false) : false;
true satisfies Same<InboundType, DispatchedFrame['type']>;
