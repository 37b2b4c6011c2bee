/** Error texts quote addresses and headers, and an agent may print what it has read. No key may leave with a report. */
import type { Hub } from '../../core/hub.ts';
import { services } from '../../core/service-settings.ts';

const MASK = '[redacted]';

/** The keys of the AI vendors, and any token that is quoted with its header. */
const FOREIGN_KEY = /\bsk-[\w-]{16,}|(?<=\bBearer\s)[\w.~+/=-]{20,}/g;
const LONG_WORD = /[\w-]{16,}/g;

export function withoutKeys(hub: Pick<Hub, 'apiKey' | 'projects'>, text: string): string {
  const ownKeys = [hub.apiKey, ...hub.projects.map(({ apiKey }) => apiKey)].map((key) => key?.trim());
  return ownKeys
    .reduce<string>((rest, key) => (key ? rest.replaceAll(key, MASK) : rest), text)
    .replace(FOREIGN_KEY, MASK)
    .replace(LONG_WORD, (word) => (word.includes(services.prod.keyPrefix) ? MASK : word));
}
