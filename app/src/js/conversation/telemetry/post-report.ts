import type { Hub } from '../../core/hub.ts';
import { siteUrlFromConfig } from '../../core/urls.ts';
import { withoutKeys } from './without-keys.ts';

export interface ReportRoute {
  path: string;
  /** What the report is called in the message of a refusal. */
  name: string;
  /** The request outlives the page. */
  keepalive: boolean;
}

/** Posts once, under the key of the account that the report is about. Rejects when the site doesn't take it. */
export async function postReport(
  hub: Hub,
  { path, name, keepalive }: ReportRoute,
  apiKey: string,
  report: object,
): Promise<void> {
  if (!apiKey) throw new Error('Missing API key');
  const response = await fetch(`${siteUrlFromConfig(hub.config)}${path}`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
    body: JSON.stringify(report),
    keepalive,
  });
  if (response.ok) return;
  const answer = withoutKeys(hub, await response.text()) || 'empty response';
  throw new Error(`${name} ingest failed (${response.status}): ${answer}`);
}
