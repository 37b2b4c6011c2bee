import type { Hub } from '../../core/hub.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';

/** Makes a project the active one. The open chat stays. */
export function activateProject(hub: Hub, projectId: string): void {
  const project = hub.projects.find(({ id }) => id === projectId);
  if (project && !project.expanded) {
    project.expanded = true;
    hub.saveProjects();
  }
  enterProject(hub, projectId);
}

/** Every way into a project ends here: helper, skills and dashboard work under the active project's key. */
export function enterProject(hub: Hub, projectId: string): void {
  const keyBefore = hub.getEffectiveApiKey();
  hub.activeProjectId = projectId;
  showWorkingFolder(hub);
  hub.renderProjectList();
  if (hub.getEffectiveApiKey() !== keyBefore) bringKeyIntoForce(hub);
}

/** The line under the composer names the folder in which its next prompt will work, whichever project is active. */
export function showWorkingFolder(hub: Hub): void {
  const project = findProjectByChatId(hub.projects, hub.activeChat?.id) ?? hub.projectManager.getActive();
  hub.projectDir = project?.workingDir ?? null;
  hub.updateProjectDirDisplay();
}

/** Tells everyone who works with a key that it may be another. None of them is waited for. */
export function bringKeyIntoForce(hub: Hub): void {
  hub.settings.syncActiveApiKeyToServerBridge();
  // A key that is given to a project may be that of the open chat, whichever project is active.
  hub.settings.showAccount();
  hub.chatSync.handleApiKeyChange();
  hub.skillsManager.handleApiKeyChange();
}
