/** What the sidebar's hover card tells of a chat and of a project. */
import type { Hub } from '../../core/hub.ts';
import type { Chat, Project } from '../../core/records.ts';
import { counted } from '../../core/text.ts';
import { REASONING_LEVEL_LABELS } from '../../models/model-catalog.ts';
import { getChatBranchLabel } from '../../timeline/turns/branches.ts';
import { type Child, el, fromMarkup } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { getProviderMarkSvg } from '../../ui/provider-marks.ts';
import { abbreviateHomePath, formatRelativeTime } from './hover-card-texts.ts';

const line = (...content: Child[]) => el('div', { class: 'hover-card-line' }, content);
const text = (content: string) => el('span', { class: 'hover-card-text' }, content);
const name = (content: string) => el('span', { class: 'hover-card-text', dir: 'auto' }, content);

export function renderChatCard(hub: Hub, chat: Chat, project: Project | undefined): HTMLElement[] {
  const age = formatRelativeTime(chat.updatedAt || chat.createdAt);
  const lines: HTMLElement[] = [
    el('div', { class: 'hover-card-head' }, name(getChatBranchLabel(chat).title), age && el('time', {}, age)),
  ];
  if (hub.isChatProcessing(chat.id)) lines.push(line(el('span', { class: 'spin' }), 'Working'));
  if (project) lines.push(line(icon('folder'), name(project.name)));
  if (chat.model) lines.push(describeModel(hub, chat));
  return lines;
}

function describeModel(hub: Hub, { provider, model, fastMode, reasoningLevel }: Chat): HTMLElement {
  const mark = getProviderMarkSvg(provider);
  const level = hub.normalizeReasoningLevel(reasoningLevel);
  return line(
    mark && fromMarkup(mark),
    text(hub.getComposerModelDisplayLabel(model)),
    fastMode === true && icon('zap', { size: 12, solid: true }),
    level && el('span', { class: 'dim' }, REASONING_LEVEL_LABELS[level]),
  );
}

export function renderProjectCard(project: Project): HTMLElement[] {
  const { id, chats, workingDir } = project;
  const separator = () => el('div', { class: 'menu-sep' });
  const lines: HTMLElement[] = [
    el('div', { class: 'hover-card-head' }, icon('folder-open'), name(project.name)),
    line(icon('message-square-text'), counted(chats.length, 'chat', 'chats')),
  ];
  if (workingDir) lines.push(separator(), line(icon('folder'), text(abbreviateHomePath(workingDir))));
  lines.push(
    separator(),
    el(
      'button',
      { class: 'hover-card-action', type: 'button', dataset: { projectId: id } },
      icon('settings'),
      'Edit project',
    ),
  );
  return lines;
}
