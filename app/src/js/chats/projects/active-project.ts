import type { Hub } from '../../core/hub.ts';
import { validateApiKeyAtStartup } from '../../setup/sign-in/api-validation.ts';

/** The open chat stays. */
export function activateProject(hub: Hub, projectId: string): void {
  const project = hub.projects.find(({ id }) => id === projectId);
  if (project && !project.expanded) {
    project.expanded = true;
    hub.saveProjects();
  }
  enterProject(hub, projectId);
}

/** Every way into a project ends here: whether a key is valid and whose settings hold depends on its account key. */
export function enterProject(hub: Hub, projectId: string): void {
  const keyBefore = hub.getEffectiveApiKey();
  hub.activeProjectId = projectId;
  const project = hub.projects.find(({ id }) => id === projectId);
  if (project) {
    hub.projectDir = project.workingDir;
    hub.updateProjectDirDisplay();
  }
  hub.renderProjectList();
  if (hub.getEffectiveApiKey() !== keyBefore) bringKeyIntoForce(hub, keyBefore);
}

/** Tells everyone who works with the account key. None of them is waited for. */
export function bringKeyIntoForce(hub: Hub, keyBefore: string): void {
  const key = hub.getEffectiveApiKey();
  hub.settings.syncActiveApiKeyToServerBridge();
  if (key) {
    if (key !== keyBefore) void hub.settings.loadFromEdge();
    // Also for the account's own key: the check before it may have refused the project's.
    void validateApiKeyAtStartup(key);
  }
  hub.chatSync.handleApiKeyChange();
  hub.skillsManager.handleApiKeyChange();
}
