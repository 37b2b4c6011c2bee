import type { SecretsApi } from '../../core/contracts/link.ts';
import type { Project } from '../../core/records.ts';

/**
 * A project's own account key lives in protected storage. One that an earlier version left in the stored tree moves there,
 * unless the project has another one by now.
 */
export function adoptProjectKeys(projects: readonly Project[], secrets: SecretsApi): void {
  for (const project of projects) {
    const name = `project-key:${project.id}`;
    if (project.apiKey && !secrets.get(name)) secrets.set(name, project.apiKey);
    const key = secrets.get(name);
    if (key) project.apiKey = key;
    else delete project.apiKey;
  }
}
