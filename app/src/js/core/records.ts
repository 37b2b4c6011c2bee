/** The records that the page's features share: projects, chats and everything a chat's timeline holds. */

export type ProviderId = 'claude' | 'codex' | 'quorvex';

export type ReasoningLevel = 'low' | 'medium' | 'high' | 'xhigh' | 'max' | 'ultra';

/** Priority of the managed route: "Standard" and "Priority". */
export type RoutePriority = 'economy' | 'priority';

export type ScriptType = 'Script' | 'LocalScript' | 'ModuleScript';

export type DiffTheme = 'studio' | 'quorvex';

/** A picture of a prompt; `data` is base64. */
export interface ImageAttachment {
  mime_type: string;
  data: string;
}

// ---- projects and chats

export interface Project {
  /** `default` for the built-in project, which has no folder and can't be deleted. */
  id: string;
  name: string;
  /** Newest first. */
  chats: Chat[];
  expanded: boolean;
  createdAt: number;
  workingDir: string | null;
  /** A secret: in memory and in protected storage, never in a stored tree. */
  apiKey?: string;
  /**
   * Stored with the tree, so that a key that was forgotten or can't be read is missed, and the account's doesn't stand in
   * for it. Absent until the project's key is first set or removed, and in trees of earlier versions.
   */
  hasOwnKey?: boolean;
  customPrompt?: string | null;
  /** Of the scripts in Studio that the project's chats have written, by path: those written last come last. */
  scriptAuthors?: Record<string, ScriptAuthor>;
}

/** The chat that has written a script last, and since when no other has. It may be deleted, or another project's. */
export interface ScriptAuthor {
  chatId: string;
  since: number;
}

/** What the provider needs to resume its session; renewed by every frame that ends a turn. */
export interface ProviderSession {
  claudeSessionId: string | null;
  codexThreadId: string | null;
  /** Whether the stored Codex thread was made on the managed route. */
  codexThreadCredits: boolean | null;
  hasHistory: boolean;
  codexCompactedTimelineIndex: number;
  turnCheckpoints: Record<string, unknown>;
}

export interface Chat extends ProviderSession {
  /** The id is also the `session_id` of the chat's turns. */
  id: string;
  title: string;
  /** Null while the chat is a stub whose file hasn't been read. */
  timeline: TimelineItem[] | null;
  activities: ChatActivity[] | null;
  createdAt: number;
  updatedAt: number;
  provider: ProviderId;
  model: string;
  diffs: DiffRollbackEntry[];
  /** Local path to game path. */
  pathMappings: Record<string, string>;
  /** Game path to kind of script. */
  scriptTypes: Record<string, string>;
  sourcecontrolState: Record<string, Record<string, unknown>>;
  studioErrors: unknown[];
  /** Older form of a usage reading; moved into `activities` when the chat is loaded. */
  contextUsage: Record<string, unknown> | null;
  /** From a rewind until its edit is cancelled or something is sent. */
  editBackup?: EditBackup;
  /** What the user has made of a message that is edited without a rewind: nothing follows it. */
  editDraft?: EditDraft;
  /** The texts that wait in the chat's queue. After the application has ended they go to the composer. */
  unsentPrompts?: PromptText[];
  /** While a turn runs. In a stored chat: the application ended before the turn did. */
  hasOpenTurn?: boolean;
  /** What the user has picked for the next turn, while another chat is open. */
  pickedModel?: { provider: ProviderId; model: string };
  branchedFrom?: string;
  planModeState?: PlanModeState;
  reasoningLevel?: ReasoningLevel;
  fastMode?: boolean;
  claudeTranscriptWarningShown?: boolean;
  storageRevision?: number;

  // Not in the chat's own file:
  _storageState?: 'stub' | 'error';
  /** On a stub: its file has an older title. */
  isRenamed?: boolean;
  _chatFilePath?: string;
  _sidebarPreviewText?: string;
  _sidebarPreviewCache?: unknown;
  _debugId?: string;
  _storageError?: string;
}

/** A prompt's words, under the id that its item in the timeline has or will have. */
export interface PromptText {
  id: string;
  text: string;
}

export interface EditDraft {
  messageIndex: number;
  text: string;
}

export interface ContextWindowUsage {
  provider?: ProviderId;
  model?: string;
  source?: string;
  usedTokens: number;
  /** Null while the size of the window isn't known. */
  maxTokens?: number | null;
  contextWindow?: number;
  /** Null unless it is more than the used tokens. */
  totalProcessedTokens?: number | null;
  maxOutputTokens?: number;
  compactsAutomatically?: boolean;
  updatedAt?: number;
  inputTokens?: number;
  cachedInputTokens?: number;
  outputTokens?: number;
  reasoningOutputTokens?: number;
  lastUsedTokens?: number;
  lastInputTokens?: number;
  lastCachedInputTokens?: number;
  lastOutputTokens?: number;
  lastReasoningOutputTokens?: number;
  cacheCreationInputTokens?: number;
  cacheReadInputTokens?: number;
  toolUses?: number;
  durationMs?: number;
}

interface ContextWindowActivity {
  kind: 'context-window.updated';
  /** ISO 8601. */
  createdAt: string;
  payload: ContextWindowUsage;
}

/** Entries of a kind that this version doesn't know are kept as they are. */
export type ChatActivity = ContextWindowActivity | { kind: string; createdAt?: string; payload?: unknown };

// ---- timeline

/** Travels together on the closing reply of a turn. */
export interface TurnCost {
  actionCost?: number;
  actionCostLabel?: string;
  actionCostBalanceType?: string;
  actionDurationMs?: number;
  useQuorvexCredits?: boolean;
  /** The cost in the other balance, when the message was sent again or compacted on the other route. */
  otherCharge?: TurnCost;
}

/** The route that a turn is paid on. */
export interface TurnCostMeta {
  actionCostLabel: string;
  actionCostBalanceType: string;
  useQuorvexCredits: boolean;
}

interface TimelineBase {
  id: string;
  /** When the item was appended. */
  timestamp: number;
}

/** Holds what its turn costs until a reply takes that over. */
export interface UserItem extends TimelineBase, TurnCost {
  type: 'user';
  content: string;
  images?: ImageAttachment[];
  /** "steer" for a message typed into a running turn, "plan" for the prompt that starts an approved plan. */
  bubbleVariant?: string;
  /** On a steer that was sent as a request of its own and so opens a turn. */
  startedTurn?: boolean;
  /** On a steer that the helper turned away, as long as it waits in the chat's queue. */
  isQueued?: boolean;
}

export interface ReplyItem extends TimelineBase, TurnCost {
  type: 'assistant' | 'emit';
  content: string;
  /** This build wrote the reply, so it owns its turn's cost. */
  turnCostSettled?: boolean;
  /** Older names. */
  actionCount?: number;
  use_quorvex_credits?: boolean;
}

/** The request that a "continue in a fresh session" would send again. */
interface FreshSessionRequest {
  id: string;
  provider: ProviderId;
  model: string;
  useQuorvexCredits: boolean;
}

/** What an error card offers. A stored card may name one that this version doesn't know, and then offers nothing. */
type ErrorCta =
  | 'claude_fresh_session'
  | 'retry_quorvex_credits_route'
  | 'retry_degeneration_recovery'
  | 'return_to_login_screen'
  | 'return_to_provider_setup'
  | 'reinstall_claude_cli'
  | 'switch_to_gpt56terra_codex_and_retry';

export interface ErrorItem extends TimelineBase {
  type: 'error';
  content: string;
  noteTitle?: string;
  noteMessage?: string;
  noteLink?: { href: string; label: string };
  cta?: ErrorCta;
  ctaProvider?: ProviderId;
  freshSessionOp?: FreshSessionRequest;
  freshSessionStale?: boolean;
  /** Id of the prompt whose request has failed: a steer that was turned away may stand between it and the card. */
  promptId?: string;
  /** What failed was a compact, and so is its retry. */
  failedCompact?: boolean;
}

export interface StatusItem extends TimelineBase {
  type: 'status';
  text: string;
  finalized: boolean;
  /** What the text is made of, while the step runs: the text can't tell where the label ends. */
  step?: { label: string; detail: string };
  /** Tells of an installation that the turn waits for. */
  isRuntimeSetup?: true;
  command?: string;
  commandOutput?: string;
  thinkingHeadline?: string;
  thinkingItemId?: string;
  blenderPreview?: { path: string; [field: string]: unknown };
}

interface ThinkingPart {
  index: number;
  text: string;
  completed: boolean;
}

export interface ThinkingItem extends TimelineBase {
  type: 'thinking';
  itemId: string;
  parts: ThinkingPart[];
  collapsed: boolean;
  userToggled?: boolean;
  startedAt?: number;
  endedAt?: number;
  statusHeadline?: string;
}

export interface CompactionItem extends TimelineBase {
  type: 'compaction';
  text: string;
  detail: string;
  progressPercent: number | null;
  progressLabel: string;
  finalized: boolean;
}

export interface DiffItem extends TimelineBase {
  type: 'diff';
  v?: number;
  sig?: string;
  /** JSON text of the compact diff; older chats may hold the record itself. */
  content: string;
  fileName?: string;
  path?: string;
  scriptType?: string;
}

export interface PlaytestScreenshot {
  path: string;
  filename: string;
}

export interface PlaytestScript {
  id: string;
  /** "server", or anything else for the client. */
  runContext: string;
  code: string;
  screenshots: PlaytestScreenshot[];
  timestamp: number;
}

export interface PlaytestItem extends TimelineBase {
  type: 'playtest';
  status: 'active' | 'stopped';
  statusText: string;
  scripts: PlaytestScript[];
  finalMessage: string | null;
  resultMessages?: string[];
  collapsed: boolean;
}

export interface ImageItem extends TimelineBase {
  type: 'image';
  path: string;
  caption: string;
  source: 'studio' | 'blender';
}

export interface RenderGalleryImage {
  name: string;
  path: string;
  width?: number;
  height?: number;
  asset_id?: string;
  upload_error?: string;
}

export interface RenderGalleryItem extends TimelineBase {
  type: 'render_gallery';
  title: string;
  dir: string;
  images: RenderGalleryImage[];
}

export interface VfxFrame {
  path: string;
  time?: number;
  view?: 'iso' | 'front' | 'back' | 'left' | 'right' | 'top';
  focus?: string;
  width?: number;
  height?: number;
  /** Order of arrival. */
  seq?: number;
}

export interface VfxSheetItem extends TimelineBase {
  type: 'vfx_sheet';
  name: string;
  frames: VfxFrame[];
}

export interface BlenderPreviewItem extends TimelineBase {
  type: 'blender_preview';
  path: string;
  objects: number;
  tool: 'import' | 'rig' | 'run_python';
  name?: string;
}

export interface RawHtmlItem extends TimelineBase {
  type: 'raw_html';
  subtype: string;
  text: string;
  html?: string;
}

export interface PlanModeState {
  active: boolean;
  /** The phase of planning: stored and compared, shown nowhere. */
  statusText: string;
}

export interface PlanQuestionOption {
  label: string;
  description: string;
}

export interface PlanQuestion {
  header: string;
  question: string;
  options: PlanQuestionOption[];
  multiSelect: boolean;
}

/** Choices that are not sent yet. */
export interface QuestionDraft {
  selected: string[];
  other: string;
}

export interface QuestionAnswerSummary {
  selectedOptions: string[];
  otherText: string;
  note: string;
}

/** The item's three maps go by the text of a question. */
export interface AskQuestionItem extends TimelineBase {
  type: 'ask_question';
  sessionId: string;
  toolUseId: string;
  questions: Partial<PlanQuestion>[];
  answers: Record<string, string>;
  answerSummary?: Record<string, QuestionAnswerSummary>;
  draft?: Record<string, QuestionDraft>;
  currentIndex?: number;
  status: 'pending' | 'answered' | 'superseded' | 'cancelled';
  submittedAt?: number;
}

export interface PlanReviewItem extends TimelineBase {
  type: 'plan_review';
  sessionId: string;
  planText: string;
  feedback: string;
  /** Anything but false hides the plan of a decided review. */
  collapsed?: boolean;
  /** The user answers the plan in the composer; the review stays pending. */
  proposeInChat?: boolean;
  status: 'pending' | 'approved' | 'rejected' | 'superseded' | 'cancelled' | 'thread_started';
}

export interface PlanEnterItem extends TimelineBase {
  type: 'plan_enter';
  sessionId: string;
  status: 'pending' | 'approved' | 'skipped' | 'superseded';
}

/** Items of an unknown kind may stand in a stored chat; they are kept and not drawn. */
export type TimelineItem =
  | UserItem
  | ReplyItem
  | ErrorItem
  | StatusItem
  | ThinkingItem
  | CompactionItem
  | DiffItem
  | PlaytestItem
  | ImageItem
  | RenderGalleryItem
  | VfxSheetItem
  | BlenderPreviewItem
  | RawHtmlItem
  | AskQuestionItem
  | PlanReviewItem
  | PlanEnterItem;

/** An item on its way into a timeline, which gives it what is missing. */
export type NewTimelineItem = TimelineItem extends infer Item
  ? Item extends TimelineItem
    ? Omit<Item, 'id' | 'timestamp'> & { id?: string; timestamp?: number }
    : never
  : never;

// ---- script edits

export interface DiffLine {
  type: 'added' | 'removed' | 'context' | 'separator';
  lineNum?: number;
  content?: string;
}

/** The whole texts of a script before and after one edit, kept for "Rewind and Revert Changes". */
export interface DiffRollbackEntry {
  messageId?: string;
  /** The edit's item in the timeline: a rewind that cuts it takes the edit back. Earlier versions stored none. */
  itemId?: string;
  /** The number of the edit's prompt, counted from 0 with steers. Absent when the helper told none. */
  chatMessageIndex?: number;
  scriptPath: string;
  fileName?: string;
  originalContent: string;
  editedContent: string;
  timestamp?: number;
  /** The file, when the edit went to a synced project folder. */
  localPath?: string | null;
  scriptType?: string;
  isFileSync?: boolean;
  [field: string]: unknown;
}

/** Null for a file that isn't there. */
export type ScriptText = string | null;

/** What a rewind has done to a script, until its edit is cancelled or something is sent. */
export interface ScriptRevert {
  /** A synced file's own text; in Studio what the chat's last edit has made. */
  found: ScriptText;
  written: ScriptText;
  /** The found file could be run. */
  isExecutable?: boolean;
}

/** All that it takes to undo a chat's rewind. */
export interface EditBackup {
  /** The message that is being edited, counted from 0 with steers. */
  messageIndex: number;
  /** What has been typed in its place. */
  draft?: string;
  deletedTimeline: TimelineItem[];
  deletedDiffs: DiffRollbackEntry[];
  /** By path. Absent unless the rewind takes scripts back. */
  reverts?: Record<string, ScriptRevert>;
  /** Paths of the scripts that were to be taken back, and may not have been. */
  unrestoredScripts: string[];
  previousModel: string;
  previousContextUsage: Chat['contextUsage'];
  previousActivities: ChatActivity[];
  /** Planning ends by itself once the question or review that it waits for is cut. */
  wasPlanning?: boolean;
  /** What a Codex chat held before its thread was dropped. */
  codexRewind?: Pick<Chat, 'codexThreadId' | 'hasHistory' | 'codexCompactedTimelineIndex' | 'updatedAt'>;
}

// ---- selection, balance, queue

export interface ModelSelection {
  provider: ProviderId | null;
  model: string | null;
  /** The managed route is on. */
  useQuorvexCredits: boolean;
  codexFastMode: boolean;
  quorvexCreditsFastMode: boolean;
  /** Model id to level: own subscription, managed route. */
  reasoningLevelsByModel: Readonly<Record<string, ReasoningLevel>>;
  creditsReasoningLevelsByModel: Readonly<Record<string, ReasoningLevel>>;
}

export interface Credits {
  actionsRemaining: number | null;
  actionsLimit: number | null;
}
