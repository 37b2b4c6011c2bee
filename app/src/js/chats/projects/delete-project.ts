/*
 * Takes a project out of the hub together with its chat sessions, key and prompt draft, then moves
 * the window to the built-in project if the deleted one was active. The built-in project can't be
 * deleted.
 */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { forgetProjectKey } from '../storage/project-keys.ts';
import { halfWrittenPromptOf } from './project-settings.ts';

/** Deletes a project with its chats, whose files go with the next save. */
export function deleteProject(hub: Hub, projectId: string): void {
  const { projects } = hub;
  const project = projects.find(({ id }) => id === projectId);
  if (!project || projectId === 'default') return;
  hub.skillsManager.forgetProject(projectId);
  // Asked before the sessions end and the project leaves the list.
  const holdsOpenChat = project.chats.some(({ id }) => isOnScreen(hub, id));
  for (const { id } of project.chats) hub.chatManager.endSession(id);
  projects.splice(projects.indexOf(project), 1);
  const { workingDir } = project;
  // Another project may share the folder; the deleted one is already out of the list and doesn't
  // count.
  if (workingDir && !projects.some((other) => other.workingDir === workingDir)) {
    void hub.rojoManager.stopServing(workingDir);
  }
  forgetProjectKey(project, hub.secrets);
  halfWrittenPromptOf(project).forget();
  hub.saveProjects();
  for (const { id } of project.chats) hub.store.endChatLifetime(id);

  const wasActive = hub.activeProjectId === projectId;
  if (wasActive) hub.projectManager.setActive('default');
  if (wasActive || holdsOpenChat) hub.chatManager.closeActive();
  hub.renderProjectList();
}
