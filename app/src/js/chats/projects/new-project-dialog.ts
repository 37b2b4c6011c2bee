/** The choice between a project that lives in the game alone and one with a folder on this computer. */

import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import { clearApiKeyValidation, readKeyToSave } from '../../setup/sign-in/api-validation.ts';
import { byId, setShown } from '../../ui/dom.ts';
import { hideDialog, showDialog } from '../../ui/modals.ts';
import { createProject, projectNameFromFolder } from './create-project.ts';

const keyField = () => byId('input-project-api-key', HTMLInputElement);

export function showNewProjectDialog(hub: Hub): void {
  setShown('project-api-key-note', !hub.secrets.persistent);
  showDialog(hub, 'new-project-modal', byId('btn-project-no-dir'));
}

/**
 * Empties the key field, so a typed key must be read before this is called.
 */
export function closeNewProjectDialog(hub: Hub): void {
  keyField().value = '';
  clearApiKeyValidation('input-project-api-key', 'project-api-key-error');
  hideDialog(hub, 'new-project-modal');
}

export function createWithoutDirectory(hub: Hub): void {
  const apiKey = readKeyToSave('input-project-api-key');
  // On null nothing is created and the dialog stays open; an empty key passes, and the project is
  // made without one of its own.
  if (apiKey === null) return;
  closeNewProjectDialog(hub);
  createProject(hub, { apiKey });
}

export async function createWithDirectory(hub: Hub): Promise<void> {
  const apiKey = readKeyToSave('input-project-api-key');
  if (apiKey === null) return;
  closeNewProjectDialog(hub);
  // The key waits in a variable while the folder is picked, since the dialog is closed and its
  // field emptied by then. No folder chosen, or no shell to ask, creates nothing.
  const workingDir = await shellBridge()?.selectDirectory?.();
  if (workingDir) createProject(hub, { name: projectNameFromFolder(workingDir), workingDir, apiKey });
}
