/** The skills that come with the account: read from the edge's package, and cached on this device. */

import {
  asRecord,
  isRecord,
  readList,
  readRecord,
  readText,
  toFiniteNumber,
} from '../../core/outside-values.ts';
import { getRaw, KEYS, set } from '../../core/storage.ts';
import { normalizeSkill, type Skill, slugify } from '../format/skill-format.ts';
import { SKILL_MD } from '../format/skill-md.ts';

const CACHE_LIFETIME_MS = 6 * 60 * 60 * 1000;
const PACKAGE_PATH = /^\.claude\/skills\/([^/]+)\/(.+)$/;

export interface BuiltinSkill extends Skill {
  /** The helper applies it by itself: it has no files here, no switch, and is never sent. */
  alwaysOn: boolean;
}

const BUILTIN_DISPLAY: ReadonlyMap<string, { name: string; description: string }> = new Map([
  [
    'roblox-vfx',
    {
      name: 'Roblox VFX',
      description: 'Particles, beams, trails and flipbook effects built in Studio and Blender.',
    },
  ],
  [
    'roblox-playtest',
    {
      name: 'Roblox playtesting',
      description: 'How the tester agent runs playtests, clicks UI and checks game behavior.',
    },
  ],
]);

const ALWAYS_ON_BUILTINS: ReadonlySet<string> = new Set(BUILTIN_DISPLAY.keys());

function readBuiltin(record: Record<string, unknown>): BuiltinSkill[] {
  const slug = readText(record.slug);
  const alwaysOn = ALWAYS_ON_BUILTINS.has(slug);
  const skill = normalizeSkill(alwaysOn ? { slug, ...BUILTIN_DISPLAY.get(slug) } : record);
  return skill
    ? [{ ...skill, files: alwaysOn ? {} : skill.files, enabled: true, builtin: true, alwaysOn }]
    : [];
}

/** The built-in skills of a package, those with a switch first. */
export function builtinsFromPackage(packageFiles: unknown): BuiltinSkill[] {
  const folders = new Map<string, Map<string, string>>();
  for (const [path, text] of Object.entries(asRecord(packageFiles))) {
    const [, folder = '', rest = ''] = PACKAGE_PATH.exec(path) ?? [];
    const slug = slugify(folder);
    if (slug && typeof text === 'string') folders.set(slug, (folders.get(slug) ?? new Map()).set(rest, text));
  }
  return [...folders]
    .filter(([, files]) => files.has(SKILL_MD))
    .flatMap(([slug, files]) => readBuiltin({ slug, files: Object.fromEntries(files) }))
    .sort((a, b) => Number(a.alwaysOn) - Number(b.alwaysOn) || a.name.localeCompare(b.name));
}

export function readBuiltinsCache(nowMs: number): { skills: BuiltinSkill[]; isFresh: boolean } {
  const cache = readRecord(getRaw(KEYS.skillsBuiltins));
  const skills = readList(cache?.skills).filter(isRecord).flatMap(readBuiltin);
  const ageMs = nowMs - (toFiniteNumber(cache?.fetched_at) ?? 0);
  return { skills, isFresh: skills.length > 0 && ageMs < CACHE_LIFETIME_MS };
}

/** Null when the edge refuses; fails when it gives no readable answer. */
export async function readPackage(response: Response, nowMs: number): Promise<BuiltinSkill[] | null> {
  if (!response.ok) return null;
  const answer: unknown = await response.json();
  if (!isRecord(answer)) throw new Error('The package is no JSON object');
  const skills = builtinsFromPackage(answer.files);
  set(KEYS.skillsBuiltins, JSON.stringify({ version: readText(answer.version), fetched_at: nowMs, skills }));
  return skills;
}
