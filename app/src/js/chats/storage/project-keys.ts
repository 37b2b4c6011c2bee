/** A project's own account key: the secret lies in protected storage, and the stored tree says that there is one. */
import type { SecretsApi } from '../../core/contracts/link.ts';
import { asRecord } from '../../core/outside-values.ts';
import type { Project } from '../../core/records.ts';
import { projectKeyName } from '../../core/secrets.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';

const readMarks = () => asRecord(getJSON(KEYS.projectsWithOwnKey, null));

/** An empty key puts the account's own back into force. */
export function keepProjectKey(project: Project, secrets: SecretsApi, key: string): void {
  secrets.set(projectKeyName(project.id), key);
  project.hasOwnKey = key !== '';
  set(KEYS.projectsWithOwnKey, JSON.stringify({ ...readMarks(), [project.id]: project.hasOwnKey }));
  if (key) project.apiKey = key;
  else delete project.apiKey;
}

/** For a project that is deleted. */
export function forgetProjectKey(project: Project, secrets: SecretsApi): void {
  secrets.set(projectKeyName(project.id), '');
  const { [project.id]: gone, ...others } = readMarks();
  if (gone !== undefined) set(KEYS.projectsWithOwnKey, JSON.stringify(others));
}

/**
 * Gives the projects of a stored tree their keys. One that an earlier version left in the tree moves to protected storage,
 * unless the project has another one by now. True when the tree has to be stored anew.
 */
export function adoptProjectKeys(projects: readonly Project[], secrets: SecretsApi): boolean {
  let isNews = false;
  const marks = readMarks();
  for (const project of projects) {
    const mark = marks[project.id];
    // A kill may have come before the tree was stored with the user's last choice.
    if (typeof mark === 'boolean' && mark !== project.hasOwnKey) {
      project.hasOwnKey = mark;
      isNews = true;
    }
    const key = secrets.get(projectKeyName(project.id)) || project.apiKey;
    if (!key) continue;
    isNews ||= project.hasOwnKey === undefined;
    // A keychain that was locked when the user removed the key still has it.
    keepProjectKey(project, secrets, project.hasOwnKey === false ? '' : key);
  }
  return isNews;
}
