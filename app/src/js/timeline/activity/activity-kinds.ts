import { matchStepGroupKind } from '../folds/step-kinds.ts';

const VAGUE_ACTIVITY_TEXT_PATTERN =
  /^(?:reading|read|editing|edited|checking|checked|listing|listed|searching|searched)\s+(?:scripts?(?: changes)?|files?|diff|changes)$/i;

const QUICK_LOOKUP_LABEL_PATTERN =
  /^(?:Reading|Verifying|Searching|Exploring|Inspecting|Listing|Finding|Looking closer at|Checking|Getting)(?:\s|$)/;

/** A status that names no target is worth a spinner while it runs, and nothing once it is over. */
export function isVagueActivityStatusText(text: unknown): boolean {
  return VAGUE_ACTIVITY_TEXT_PATTERN.test(String(text ?? '').trim());
}

/** A read-only step that is over when the model thinks again. A Blender step may belong to a child agent and go on. */
export function isQuickLookupStatusText(text: unknown): boolean {
  const trimmed = String(text ?? '').trim();
  return QUICK_LOOKUP_LABEL_PATTERN.test(trimmed) && matchStepGroupKind(trimmed) !== 'blender';
}
