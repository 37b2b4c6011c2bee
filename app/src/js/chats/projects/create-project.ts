import type { Hub } from '../../core/hub.ts';
import type { Project } from '../../core/records.ts';
import { keepProjectKey } from '../storage/project-keys.ts';
import { enterProject } from './active-project.ts';

/** The new folder shows before its name turns into a field. */
const NAME_FIELD_DELAY_MS = 50;

/** "Obby" for C:\Games\Obby; a path that ends in a separator names nothing. */
export function projectNameFromFolder(folder: string): string {
  return folder.split(/[/\\]/).at(-1) || 'New Project';
}

/** Adds a project at the end of the list, which the sidebar shows on top, and makes it the active one. */
export function createProject(
  hub: Hub,
  {
    name = 'New Project',
    workingDir = null,
    apiKey = '',
  }: { name?: string; workingDir?: string | null; apiKey?: string } = {},
): Project {
  const now = Date.now();
  const project: Project = {
    id: `project-${now}`,
    name,
    chats: [],
    expanded: true,
    createdAt: now,
    workingDir,
  };
  if (apiKey) keepProjectKey(project, hub.secrets, apiKey);
  hub.projects.push(project);
  hub.saveProjects();
  hub.projectManager.syncManager.keepNew();
  enterProject(hub, project.id);
  setTimeout(() => hub.projectManager.startEditingName(project.id), NAME_FIELD_DELAY_MS);
  return project;
}
