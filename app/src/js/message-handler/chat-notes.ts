/** What the helper tells of a chat's scripts and skills: notes under the reply, and records for the turns to come. */
import { cutText } from '../core/cut-text.ts';
import type { Hub } from '../core/hub.ts';
import { isRecord } from '../core/is-record.ts';
import type { RawHtmlItem } from '../core/records.ts';
import type { FrameContext } from './frame-context.ts';
import { readFields, readText } from './payload.ts';

const MAX_SAVE_NOTE_LENGTH = 1000;
const MAX_SKILLS_NOTE_LENGTH = 600;

/** The helper's account of the script edits that it saved to Studio, or failed to save. */
export function onScriptSaveNotice(app: Hub, ctx: FrameContext): void {
  const { state, text } = readFields(ctx.msg.content);
  const subtype = state === 'saved' ? 'script_save_saved' : 'script_save_unsaved';
  addNote(app, ctx, 'script-save', subtype, cutText(readText(text).trim(), MAX_SAVE_NOTE_LENGTH));
}

/** Skills that could not be given to the agent, which does without them this turn. */
export function onSkillsNotice(app: Hub, ctx: FrameContext): void {
  const notice = cutText(readText(readFields(ctx.msg.content).text).trim(), MAX_SKILLS_NOTE_LENGTH);
  const text = notice && `${notice} Check it in Settings > Skills.`;
  addNote(app, ctx, 'skills-notice', 'skills_notice', text);
}

function addNote(app: Hub, ctx: FrameContext, idPrefix: string, subtype: string, text: string): void {
  const chat = ctx.getTargetChat();
  if (!chat || !text) return;
  const timestamp = Date.now();
  const item: RawHtmlItem = {
    type: 'raw_html',
    subtype,
    id: `${idPrefix}-${timestamp}-${Math.random().toString(36).slice(2, 8)}`,
    timestamp,
    text,
  };
  app.ensureTimelineForChat(chat);
  chat.timeline?.push(item);
  app.projectManager.markChatForFullUpdate(chat.id);
  app.saveChats();
  if (ctx.isOnTargetChat) app.messageRenderer.appendRawHtmlElement(item);
}

export function onPathMapping(app: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const localPath = readText(ctx.msg.localPath);
  const gamePath = readText(ctx.msg.gamePath);
  if (!chat || !localPath || !gamePath) return;
  chat.pathMappings[localPath] = gamePath;
  chat.scriptTypes[gamePath] = readText(ctx.msg.scriptType);
  app.saveChats();
}

/** Goes back to the helper with each turn. */
export function onSourcecontrolState(app: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const scriptPath = readText(ctx.msg.scriptPath);
  if (!chat || !scriptPath) return;
  const { action, mapping } = ctx.msg;
  if (action === 'delete') delete chat.sourcecontrolState[scriptPath];
  else if (isRecord(mapping)) chat.sourcecontrolState[scriptPath] = { ...mapping };
  app.saveChats();
}
