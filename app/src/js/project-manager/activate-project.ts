import { validateApiKeyAtStartup } from '../api-validation.ts';
import type { Hub } from '../core/hub.ts';

/** The open chat stays. A project with an account key of its own brings that key into force. */
export function activateProject(hub: Hub, projectId: string): void {
  const keyBefore = hub.getEffectiveApiKey();
  hub.activeProjectId = projectId;
  const project = hub.projects.find(({ id }) => id === projectId);
  if (project) {
    if (!project.expanded) {
      project.expanded = true;
      hub.saveProjects();
    }
    hub.projectDir = project.workingDir;
    hub.updateProjectDirDisplay();
  }
  hub.renderProjectList();

  const key = hub.getEffectiveApiKey();
  if (key === keyBefore) return;
  hub.settings.syncActiveApiKeyToServerBridge();
  if (key) {
    void hub.settings.loadFromEdge();
    void validateApiKeyAtStartup(key);
  }
  hub.chatSync.handleApiKeyChange();
  hub.skillsManager.handleApiKeyChange();
}
