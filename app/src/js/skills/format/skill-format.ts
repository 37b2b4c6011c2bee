/** The records of a skill library, and the one reader of each. */

import { cutText } from '../../core/cut-text.ts';
import { asRecord, isRecord, readList, readText, readTrimmedText } from '../../core/outside-values.ts';
import { SHIPPED_SERVICES } from '../../core/service-settings.ts';
import { textHash } from '../../core/text-hash.ts';
import { byteLength, bytesOfTexts, LIMITS } from './limits.ts';
import { emitSkillMd, parseFrontmatter, SKILL_MD, withLineFeeds } from './skill-md.ts';

/** Where a skill that was installed from a link came from. */
export interface SkillSource {
  type: 'github';
  url: string;
  ref: string;
  /** The skill's folder in the repository; empty for its root and for a gist. */
  path: string;
  commit_sha: string;
}

export interface Skill {
  slug: string;
  name: string;
  description: string;
  enabled: boolean;
  builtin: boolean;
  /** The main file first, then the references by path. */
  files: Record<string, string>;
  updated_at?: string;
  source?: SkillSource;
}

/** The user's choice for a built-in skill, whose files the library doesn't hold. */
export interface BuiltinToggle {
  slug: string;
  builtin: true;
  enabled: boolean;
}

export interface SkillsDocument {
  /** Empty while the library was never changed. */
  updated_at: string;
  skills: (Skill | BuiltinToggle)[];
  /** By project id, the slugs that are switched off there. */
  project_disabled: Record<string, string[]>;
}

export const REFERENCES_FOLDER = 'references/';

const REFERENCE_NAME = /^[a-z0-9][\w.-]{0,99}\.md$/i;
const SOURCE_ORIGINS = [SHIPPED_SERVICES.githubWeb, SHIPPED_SERVICES.githubGist];
const MAX_REF_LENGTH = 128;
const MAX_SOURCE_PATH_LENGTH = 256;

export function slugify(text: string): string {
  const words = text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  return words.join('-').slice(0, LIMITS.nameMax).replace(/-$/, '');
}

const LETTER_LOST_IN_SLUG = /[^a-z0-9\P{L}]|[^0-9\P{N}]/u;
const NAME_HASH_LENGTH = 8;

/** Of a new skill. Where the slug would lose letters, names of other scripts would meet, or leave nothing. */
function slugOfName(name: string): string {
  const letters = name.normalize('NFC').toLowerCase();
  const slug = slugify(letters);
  if (!LETTER_LOST_IN_SLUG.test(letters)) return slug;
  const hash = textHash(letters).slice(0, NAME_HASH_LENGTH);
  return `${(slug || 'skill').slice(0, LIMITS.nameMax - hash.length - 1).replace(/-$/, '')}-${hash}`;
}

/** By character, so that the order is the same on every computer. */
export function compareTexts(first: string, second: string): number {
  return first < second ? -1 : Number(first > second);
}

export const isMarkdownPath = (path: string): boolean => /\.md$/i.test(path);

export const isMainFileName = (name: string): boolean => name.toLowerCase() === SKILL_MD.toLowerCase();

export const skillBytes = (skill: Skill): number => bytesOfTexts(Object.values(skill.files));

export const bytesOfSkills = (skills: readonly Skill[]): number =>
  skills.reduce((total, skill) => total + skillBytes(skill), 0);

export const skillBody = (skill: Skill): string => parseFrontmatter(skill.files[SKILL_MD] ?? '').body;

export function referencesOf(skill: Skill): [path: string, text: string][] {
  return Object.entries(skill.files).filter(([path]) => path !== SKILL_MD);
}

export function hasSameFiles(first: Skill, second: Skill): boolean {
  return JSON.stringify(first.files) === JSON.stringify(second.files);
}

export function isUserSkill(entry: Skill | BuiltinToggle): entry is Skill {
  return !entry.builtin;
}

/** The path under which a skill keeps an incoming file; null for one that it can't hold. */
export function cleanReferencePath(incoming: string): string | null {
  const path = incoming.replaceAll('\\', '/').replace(/^\/+/, '');
  if (path === SKILL_MD) return path;
  const segments = path.split('/').filter((segment) => segment && segment !== '.');
  const name = segments.at(-1) ?? '';
  if (segments.includes('..') || !REFERENCE_NAME.test(name) || isMainFileName(name)) return null;
  return REFERENCES_FOLDER + name;
}

function readFiles(value: unknown): Map<string, string> {
  const files = new Map<string, string>();
  const taken = new Set<string>();
  for (const [incoming, text] of Object.entries(asRecord(value))) {
    const path = cleanReferencePath(incoming);
    if (typeof text !== 'string' || !path || taken.has(path.toLowerCase())) continue;
    taken.add(path.toLowerCase());
    files.set(path, withLineFeeds(text));
  }
  return files;
}

function fittingReferences(files: ReadonlyMap<string, string>): Record<string, string> {
  const references = [...files].filter(([path]) => path !== SKILL_MD).sort(([a], [b]) => compareTexts(a, b));
  const fitting: Record<string, string> = {};
  let bytes = 0;
  for (const [path, text] of references.slice(0, LIMITS.referenceFilesMax)) {
    bytes += byteLength(text);
    if (bytes > LIMITS.referenceBytesMax) break;
    fitting[path] = text;
  }
  return fitting;
}

/** Trimmed after the cut as well, so that reading a skill again doesn't change it. */
const cutLine = (text: string, maxLength: number) => cutText(text.trim(), maxLength).trimEnd();

export type SkillReading = { skill: Skill } | { skill: null; problem: 'unnamed' | 'too-large' };

export function readSkill(value: unknown): SkillReading {
  const record = asRecord(value);
  const files = readFiles(record.files);
  const parts = parseFrontmatter(files.get(SKILL_MD) ?? '');
  const givenName = cutLine(readText(record.name) || parts.name || readText(record.slug), LIMITS.nameMax);
  const slug = slugify(readText(record.slug)) || slugOfName(givenName);
  if (!slug) return { skill: null, problem: 'unnamed' };
  const name = givenName || slug;
  const description = cutLine(readText(record.description) || parts.description, LIMITS.descriptionMax);
  const skillMd = emitSkillMd({ ...parts, name, description });
  if (byteLength(skillMd) > LIMITS.skillMdMax) return { skill: null, problem: 'too-large' };

  const skill: Skill = {
    slug,
    name,
    description,
    enabled: record.enabled !== false,
    builtin: record.builtin === true,
    files: { [SKILL_MD]: skillMd, ...fittingReferences(files) },
  };
  if (typeof record.updated_at === 'string') skill.updated_at = record.updated_at;
  const source = normalizeSource(record.source);
  if (source) skill.source = source;
  return { skill };
}

export function normalizeSkill(value: unknown): Skill | null {
  return readSkill(value).skill;
}

/** The address is opened in the browser, so it passes only on GitHub's own hosts. */
export function normalizeSource(value: unknown): SkillSource | null {
  if (!isRecord(value) || value.type !== 'github') return null;
  const url = readTrimmedText(value.url);
  const origin = SOURCE_ORIGINS.find((known) => url.startsWith(known));
  if (!origin || !/^\/\S{1,500}$/.test(url.slice(origin.length))) return null;
  const path = readTrimmedText(value.path)
    .replace(/^\/+|(?<!\/)\/+$/g, '')
    .slice(0, MAX_SOURCE_PATH_LENGTH);
  if (path.includes('..')) return null;
  const commit = readTrimmedText(value.commit_sha).toLowerCase();
  return {
    type: 'github',
    url,
    ref: readTrimmedText(value.ref).slice(0, MAX_REF_LENGTH) || 'HEAD',
    path,
    commit_sha: /^[0-9a-f]{0,40}$/.test(commit) ? commit : '',
  };
}

function readToggle(entry: Record<string, unknown>): BuiltinToggle | null {
  const slug = slugify(readText(entry.slug) || readText(entry.name));
  return slug ? { slug, builtin: true, enabled: entry.enabled !== false } : null;
}

export function normalizeDisabledLists(value: unknown): Record<string, string[]> {
  const lists = Object.entries(asRecord(value)).map(([projectId, list]): [string, string[]] => {
    const slugs = readList(list).map((slug) => slugify(readText(slug)));
    return [projectId, [...new Set(slugs)].filter(Boolean)];
  });
  return Object.fromEntries(lists.filter(([projectId, slugs]) => projectId && slugs.length > 0));
}

export function normalizeDoc(value: unknown): SkillsDocument {
  const record = asRecord(value);
  const skills: SkillsDocument['skills'] = [];
  let skillsLeft: number = LIMITS.maxSkills;
  let bytesLeft = LIMITS.totalMax;
  for (const incoming of readList(record.skills)) {
    const entry =
      isRecord(incoming) && incoming.builtin === true ? readToggle(incoming) : normalizeSkill(incoming);
    if (!entry || skills.some(({ slug }) => slug === entry.slug)) continue;
    if (isUserSkill(entry)) {
      const bytes = skillBytes(entry);
      if (skillsLeft === 0 || bytes > bytesLeft) continue;
      skillsLeft -= 1;
      bytesLeft -= bytes;
    }
    skills.push(entry);
  }
  return {
    updated_at: readText(record.updated_at),
    skills,
    project_disabled: normalizeDisabledLists(record.project_disabled),
  };
}

export function isEmptyDoc({ skills, project_disabled }: SkillsDocument): boolean {
  return skills.length === 0 && Object.keys(project_disabled).length === 0;
}
