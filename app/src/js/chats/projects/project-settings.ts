/** What a project has of its own: a folder, an account key, a system prompt. Each has its dialog. */

import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import type { Project } from '../../core/records.ts';
import { KEYS } from '../../core/storage.ts';
import { clearApiKeyValidation } from '../../setup/sign-in/api-validation.ts';
import { byId, findById, setShown } from '../../ui/dom.ts';
import { HalfWritten } from '../../ui/half-written.ts';
import { hideDialog, showDialog } from '../../ui/modals.ts';
import { keepProjectKey } from '../storage/project-keys.ts';
import { bringKeyIntoForce, showWorkingFolder } from './active-project.ts';

function findProject(hub: Hub, projectId: string | null): Project | undefined {
  return hub.projects.find(({ id }) => id === projectId);
}

// ---- the folder

export function showFolderDialog(hub: Hub, project: Project): void {
  showFolder(project.workingDir);
  showDialog(hub, 'configure-dir-modal', byId('btn-change-dir'));
}

function showFolder(folder: string | null): void {
  const box = byId('configure-dir-path');
  box.textContent = folder || 'No directory set';
  box.classList.toggle('no-dir', !folder);
  byId('btn-remove-dir', HTMLButtonElement).disabled = !folder;
}

export function setFolder(hub: Hub, projectId: string, folder: string | null): void {
  const project = findProject(hub, projectId);
  if (!project) return;
  project.workingDir = folder;
  hub.saveProjects();
  showWorkingFolder(hub);
  showFolder(folder);
}

export async function chooseFolder(hub: Hub, projectId: string): Promise<void> {
  if (projectId === 'default' || !findProject(hub, projectId)) return;
  const folder = await shellBridge()?.selectDirectory?.();
  if (folder) setFolder(hub, projectId, folder);
}

// ---- the account key

const keyField = () => byId('input-folder-api-key', HTMLInputElement);

export function showKeyDialog(hub: Hub, project: Project): void {
  keyField().value = project.apiKey ?? '';
  setShown('folder-api-key-note', !hub.secrets.persistent);
  showDialog(hub, 'folder-api-key-modal', keyField());
}

export function closeKeyDialog(hub: Hub): void {
  keyField().value = '';
  clearApiKeyValidation('input-folder-api-key', 'folder-api-key-error');
  hideDialog(hub, 'folder-api-key-modal');
}

/** An empty key puts the account's own back into force. */
export function setProjectKey(hub: Hub, project: Project, key: string): void {
  keepProjectKey(project, hub.secrets, key);
  findById('messages')?.querySelector('.api-key-reminder')?.remove();
  hub.saveProjects();
  bringKeyIntoForce(hub);
}

// ---- the system prompt

/** Each project has its own, so that a look at another one's prompt costs nothing. */
export const halfWrittenPromptOf = ({ id }: Project) =>
  new HalfWritten(`${KEYS.halfWrittenProjectPrompt}:${id}`);
let halfWritten: HalfWritten | null = null;
const promptField = () => byId('input-folder-custom-prompt', HTMLTextAreaElement);

export function showPromptDialog(hub: Hub, project: Project): void {
  const field = promptField();
  field.value = project.customPrompt ?? '';
  // Set before the value, the default would show as the text already, and the cursor would stay before it.
  field.defaultValue = project.customPrompt ?? '';
  halfWritten = halfWrittenPromptOf(project);
  const { text } = halfWritten.read() ?? {};
  if (typeof text === 'string') field.value = text;
  halfWritten.follow(field, () => (field.value === field.defaultValue ? null : { text: field.value }));
  showDialog(hub, 'folder-custom-prompt-modal', promptField());
}

export function closePromptDialog(hub: Hub): void {
  halfWritten?.forget();
  hideDialog(hub, 'folder-custom-prompt-modal');
}

export function savePromptFromDialog(hub: Hub, projectId: string | null): void {
  const project = findProject(hub, projectId);
  if (!project) return;
  const { value, defaultValue } = promptField();
  const prompt = project.customPrompt ?? '';
  // While the dialog was open, the stored list may have come back and put a text before the one shown.
  const unseen = prompt.slice(0, prompt.length - defaultValue.length).trim();
  project.customPrompt = [unseen, value.trim()].filter(Boolean).join('\n\n') || null;
  hub.saveProjects();
  closePromptDialog(hub);
}
