/** No key may leave with a report. */
import type { Hub } from '../../core/hub.ts';
import { withoutSecrets } from '../../core/without-secrets.ts';

export function withoutKeys(hub: Pick<Hub, 'apiKey' | 'projects'>, text: string): string {
  const ownKeys = [hub.apiKey, ...hub.projects.map(({ apiKey }) => apiKey)];
  return withoutSecrets(
    text,
    ownKeys.map((key) => key?.trim() ?? ''),
  );
}
