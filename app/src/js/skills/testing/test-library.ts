import { createTestHub } from '../../testing/test-hub.ts';
import type { Skill } from '../format/skill-format.ts';
import { SkillsManager } from '../skills-manager.ts';

/** Keeps one document for each key, the newer one winning, as the real site does. */
export class TestSite {
  readonly docs = new Map<string, { updated_at: string; skills: Partial<Skill>[] }>();
  readonly requests: string[] = [];
  packageFiles: Record<string, string> = {};
  isDown = false;
  /** What becomes of a write: its answer may get lost after the site has taken it. */
  writes: 'answered' | 'refused' | 'unapplied' | 'unanswered' = 'answered';
  /** Answers, once made, wait for it. */
  gate: Promise<void> | null = null;

  readonly fetch: typeof fetch = async (url, { method = 'GET', headers, body } = {}) => {
    const path = new URL(String(url)).pathname;
    this.requests.push(`${method} ${path}`);
    const key = new Headers(headers).get('Authorization')?.replace('Bearer ', '') ?? '';
    const response = this.answer(path, key, body && JSON.parse(String(body)));
    await this.gate;
    return response;
  };

  /** Returns what lets the answers go. */
  hold(): () => void {
    let release = () => {};
    this.gate = new Promise((resolve) => {
      release = resolve;
    });
    return release;
  }

  private answer(path: string, key: string, sent?: { updated_at: string; skills: Skill[] }): Response {
    if (this.isDown) return new Response('', { status: 503 });
    if (path.endsWith('/package')) return Response.json({ version: '1', files: this.packageFiles });
    const stored = this.docs.get(key);
    if (!sent) return stored ? Response.json(stored) : new Response('', { status: 404 });
    if (this.writes === 'refused') return new Response('', { status: 503 });
    const applied = this.writes !== 'unapplied' && sent.updated_at >= (stored?.updated_at ?? '');
    if (applied) this.docs.set(key, { ...sent, skills: sent.skills.map(({ source: _, ...kept }) => kept) });
    if (this.writes === 'unanswered') return Response.error();
    return Response.json({ ...this.docs.get(key), applied });
  }
}

/** Its key is "test-key", and its helper, once connected, has the features in `helper`. */
export function createTestLibrary(site = new TestSite()) {
  const hub = createTestHub();
  hub.getEffectiveApiKey = () => hub.projectManager.getActive()?.apiKey || hub.apiKey;
  const helper = { features: ['skills_v1'] };
  const readFeatures = async () => new Set(helper.features);
  return { hub, site, helper, manager: new SkillsManager(hub, { fetchImpl: site.fetch, readFeatures }) };
}
