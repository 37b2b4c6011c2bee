/** What the helper adds to a chat beside replies: pictures, notes, and records for the turns to come. */
import { cutText } from '../../core/cut-text.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord, readText } from '../../core/outside-values.ts';
import { randomId } from '../../core/random-id.ts';
import type { Chat, ImageItem, RawHtmlItem } from '../../core/records.ts';
import { isVfxFrameMessage } from '../../timeline/vfx/sheet-item.ts';
import { clearClaudeSessionState } from '../errors/resend.ts';
import type { FrameContext } from './frame-context.ts';
import { readFields } from './payload.ts';
import { onVfxFrame } from './picture-cards.ts';

/**
 * These limits cut the helper's text before it is stored with the chat.
 */
const MAX_CAPTION_LENGTH = 200;
const MAX_SAVE_NOTE_LENGTH = 1000;
const MAX_SKILLS_NOTE_LENGTH = 600;
const MAX_SESSION_NOTE_LENGTH = 600;

/**
 * A picture without a path is dropped. Frames of an effect go to their own handler and leave no
 * image item here. A source other than `blender` is recorded as `studio`.
 */
export function onChatImage(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const path = readText(ctx.msg.path).trim();
  if (!chat || !path) return;
  if (isVfxFrameMessage(ctx.msg)) {
    onVfxFrame(hub, ctx);
    return;
  }
  // One reading serves both the id and the item. The random part of the id keeps two pictures of
  // the same millisecond apart.
  const timestamp = Date.now();
  const item: ImageItem = {
    type: 'image',
    id: `image-${timestamp}-${randomId(6)}`,
    timestamp,
    path,
    caption: cutText(readText(ctx.msg.caption).trim(), MAX_CAPTION_LENGTH),
    source: ctx.msg.source === 'blender' ? 'blender' : 'studio',
  };
  // The record comes first, so a chat that isn't on screen has the picture when it is opened
  // later.
  appendItem(hub, chat, item);
  if (ctx.isOnTargetChat) hub.messageRenderer.appendChatImageElement(item);
}

/** The helper's account of the script edits that it saved to Studio, or failed to save. */
export function onScriptSaveNotice(hub: Hub, ctx: FrameContext): void {
  const { state, text } = readFields(ctx.msg.content);
  // A state that is missing or unknown counts as unsaved, so success is claimed only when the
  // helper says so.
  const subtype = state === 'saved' ? 'script_save_saved' : 'script_save_unsaved';
  addNote(hub, ctx, 'script-save', subtype, cutText(readText(text).trim(), MAX_SAVE_NOTE_LENGTH));
}

/** Skills that could not be given to the agent, which does without them this turn. */
export function onSkillsNotice(hub: Hub, ctx: FrameContext): void {
  const notice = cutText(readText(readFields(ctx.msg.content).text).trim(), MAX_SKILLS_NOTE_LENGTH);
  // An empty notice stays empty, and `addNote` then writes nothing; the advice never stands alone.
  // It is added after the cut, so a notice of full length can't push it out.
  const text = notice && `${notice} Check it in Settings > Skills.`;
  addNote(hub, ctx, 'skills-notice', 'skills_notice', text);
}

/** Trouble with Claude's saved conversation that the helper has dealt with itself. Each chat is warned once. */
export function onClaudeSessionNotice(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  if (!chat) return;
  const { reason, text } = readFields(ctx.msg.content);
  // Comes before the checks below, so the session is cleared even when the notice has no text or
  // the chat was warned before.
  if (readText(reason).trim() === 'claude_session_not_found') clearClaudeSessionState(hub, chat);
  const warning = cutText(readText(text).trim(), MAX_SESSION_NOTE_LENGTH);
  // An empty text returns before the flag is set and so doesn't use up the chat's one warning.
  if (!warning || chat.claudeTranscriptWarningShown) return;
  // Set before `addNote`, whose save then covers the flag together with the note.
  chat.claudeTranscriptWarningShown = true;
  addNote(hub, ctx, 'claude-transcript', 'claude_transcript_warning', warning);
}

/**
 * The common end of the three notices above. Without a chat or a text nothing is written.
 * `idPrefix` goes into the item's id only; `subtype` is what tells the kinds of note apart.
 */
function addNote(hub: Hub, ctx: FrameContext, idPrefix: string, subtype: string, text: string): void {
  const chat = ctx.getTargetChat();
  if (!chat || !text) return;
  const timestamp = Date.now();
  const item: RawHtmlItem = {
    type: 'raw_html',
    subtype,
    id: `${idPrefix}-${timestamp}-${randomId(6)}`,
    timestamp,
    text,
  };
  appendItem(hub, chat, item);
  if (ctx.isOnTargetChat) hub.messageRenderer.appendRawHtmlElement(item);
}

function appendItem(hub: Hub, chat: Chat, item: ImageItem | RawHtmlItem): void {
  // Without a timeline the push below would do nothing and the item would be lost in silence.
  hub.ensureTimelineForChat(chat);
  chat.timeline?.push(item);
  hub.saveChat(chat);
}

/**
 * Both paths are needed. The mapping is kept by local path but the script type by game path, so a
 * lookup of the type goes through the mapping first. A later frame for the same path replaces the
 * earlier entry.
 */
export function onPathMapping(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const localPath = readText(ctx.msg.localPath);
  const gamePath = readText(ctx.msg.gamePath);
  if (!chat || !localPath || !gamePath) return;
  chat.pathMappings[localPath] = gamePath;
  chat.scriptTypes[gamePath] = readText(ctx.msg.scriptType);
  console.log('[PATH_MAPPING] Stored:', localPath, gamePath, chat.scriptTypes[gamePath]);
  hub.saveChat(chat);
}

/** The state of source control, which goes back to the helper with each turn. */
export function onSourcecontrolState(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const scriptPath = readText(ctx.msg.scriptPath);
  if (!chat || !scriptPath) return;
  const { action, mapping } = ctx.msg;
  // Any action but `delete` stores a shallow copy of the mapping in place of the old one. If the
  // mapping isn't a record, the old entry stays.
  if (action === 'delete') delete chat.sourcecontrolState[scriptPath];
  else if (isRecord(mapping)) chat.sourcecontrolState[scriptPath] = { ...mapping };
  hub.saveChat(chat);
}
