import { createTestHub } from '../../testing/test-hub.ts';
import type { Skill, SkillsDocument } from '../format/skill-format.ts';
import { SkillsManager } from '../skills-manager.ts';

/** Keeps one document for each account, the newer one winning, as the real site does. */
export class TestSite {
  readonly docs = new Map<
    string,
    Partial<SkillsDocument> & { updated_at: string; skills: Partial<Skill>[] }
  >();
  readonly requests: string[] = [];
  packageFiles: Record<string, string> = {};
  isDown = false;
  /** A broken edge says that there is no such page. */
  looks: 'answered' | 'missing' = 'answered';
  readonly refusedKeys = new Set<string>();
  accountOf = (key: string): string => key;
  /** What becomes of a write: its answer may get lost after the site has taken it. */
  writes: 'answered' | 'refused' | 'unapplied' | 'unanswered' = 'answered';
  /** Answers to requests of this method, once made, wait for it. */
  private gate: { method: string; opens: Promise<void> } | null = null;

  readonly fetch: typeof fetch = async (url, { method = 'GET', headers, body } = {}) => {
    const path = new URL(String(url)).pathname;
    this.requests.push(`${method} ${path}`);
    const key = new Headers(headers).get('Authorization')?.replace('Bearer ', '') ?? '';
    const response = this.answer(path, key, body && JSON.parse(String(body)));
    if (this.gate?.method === method) await this.gate.opens;
    return response;
  };

  /** Returns what lets the answers go. */
  hold(method: 'GET' | 'PUT'): () => void {
    let release = () => {};
    const opens = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.gate = { method, opens };
    return release;
  }

  private answer(path: string, key: string, sent?: { updated_at: string; skills: Skill[] }): Response {
    if (this.isDown) return new Response('', { status: 503 });
    if (this.refusedKeys.has(key)) return new Response('', { status: 401 });
    if (path.endsWith('/package')) return Response.json({ version: '1', files: this.packageFiles });
    const account = this.accountOf(key);
    const stored = this.docs.get(account);
    if (!sent)
      return stored && this.looks === 'answered' ? Response.json(stored) : new Response('', { status: 404 });
    if (this.writes === 'refused') return new Response('', { status: 503 });
    const applied = this.writes !== 'unapplied' && sent.updated_at >= (stored?.updated_at ?? '');
    if (applied)
      this.docs.set(account, { ...sent, skills: sent.skills.map(({ source: _, ...kept }) => kept) });
    if (this.writes === 'unanswered') throw new TypeError('Failed to fetch');
    return Response.json({ ...this.docs.get(account), applied });
  }
}

/** A library whose helper, once connected, has the features in `helper`. */
export function createTestLibrary(site = new TestSite(), apiKey = 'test-key') {
  const hub = createTestHub();
  hub.apiKey = apiKey;
  hub.getEffectiveApiKey = () => hub.projectManager.getActive()?.apiKey || hub.apiKey;
  const helper = { features: ['skills_v1'] };
  const readFeatures = async () => new Set(helper.features);
  return { hub, site, helper, manager: new SkillsManager(hub, { fetchImpl: site.fetch, readFeatures }) };
}
