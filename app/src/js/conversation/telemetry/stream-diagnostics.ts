/** What the helper tells about a stream that fell silent. Only known words and numbers are reported, never free text. */
import { isRecord } from '../../core/outside-values.ts';

const MAX_NUMBER = 2_147_483_647;

const WORDS_BY_FIELD: Readonly<Record<string, readonly string[]>> = {
  last_method: [
    'thread/started',
    'thread/status/changed',
    'turn/started',
    'turn/completed',
    'turn/aborted',
    'thread/tokenUsage/updated',
    'item/started',
    'item/completed',
    'item/updated',
    'item/reasoning/summaryPartAdded',
    'item/reasoning/summaryTextDelta',
    'item/reasoning/textDelta',
    'item/agentMessage/delta',
    'item/commandExecution/outputDelta',
    'item/mcpToolCall/progress',
    'error',
    'rawResponseItem/completed',
    'rawResponse/completed',
    'item/commandExecution/terminalInteraction',
    'item/fileChange/outputDelta',
    'item/fileChange/patchUpdated',
    'item/plan/delta',
    'turn/plan/updated',
    'turn/diff/updated',
    'mcpServer/startupStatus/updated',
    'account/rateLimits/updated',
    'warning',
    'thread/settings/updated',
    'thread/compacted',
    'model/rerouted',
  ],
  last_item_type: [
    'reasoning',
    'agentMessage',
    'userMessage',
    'commandExecution',
    'mcpToolCall',
    'dynamicToolCall',
    'fileChange',
    'collabAgentToolCall',
    'webSearch',
    'imageView',
    'imageGeneration',
    'enteredReviewMode',
    'exitedReviewMode',
    'contextCompaction',
    'subAgentActivity',
    'functionCallOutput',
    'error',
    'hookPrompt',
    'plan',
    'sleep',
  ],
  last_event_scope: ['parent', 'child', 'other'],
  reasoning_level: ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
};

const NUMBER_FIELDS = [
  'turn_elapsed_ms',
  'last_item_age_ms',
  'last_completed_age_ms',
  'notification_count',
  'child_notification_count',
  'open_items',
  'budget_ms',
  'silence_ms',
];

export type StreamDiagnostics = Record<string, string | number | boolean>;

export function normalizeStreamDiagnostics(input: unknown): StreamDiagnostics | null {
  if (!isRecord(input)) return null;
  const diagnostics: StreamDiagnostics = { schema_version: 1 };
  for (const [field, words] of Object.entries(WORDS_BY_FIELD)) {
    const value = input[field];
    if (typeof value === 'string') diagnostics[field] = words.includes(value) ? value : 'unknown';
  }
  for (const field of NUMBER_FIELDS) {
    const value = input[field];
    if (typeof value === 'number' && Number.isFinite(value) && value >= 0) {
      diagnostics[field] = Math.min(Math.round(value), MAX_NUMBER);
    }
  }
  const { awaiting_stream_retry: isAwaitingRetry } = input;
  if (typeof isAwaitingRetry === 'boolean') diagnostics.awaiting_stream_retry = isAwaitingRetry;
  return diagnostics;
}
