/** The changes of a library, each from one document to the next. */

import {
  hasSameFiles,
  isUserSkill,
  normalizeDisabledLists,
  readSkill,
  type Skill,
  type SkillsDocument,
} from '../format/skill-format.ts';
import { READING_PROBLEMS, validateSkill } from '../format/validate-skill.ts';

export const userSkillsOf = (doc: SkillsDocument): Skill[] => doc.skills.filter(isUserSkill);

/** A built-in skill may ship after the user has made one of its slug. The agent can have only one: the user's. */
export function isReplacedByUser(doc: SkillsDocument, builtinSlug: string): boolean {
  return userSkillsOf(doc).some(({ slug }) => slug === builtinSlug);
}

export type DisabledLists = Pick<SkillsDocument, 'project_disabled'>;

export function disabledIn(doc: DisabledLists, projectId: string | null): readonly string[] {
  return doc.project_disabled[projectId ?? ''] ?? [];
}

export function withDisabledList(
  doc: SkillsDocument,
  projectId: string,
  slugs: readonly string[],
): SkillsDocument {
  return {
    ...doc,
    project_disabled: normalizeDisabledLists({ ...doc.project_disabled, [projectId]: slugs }),
  };
}

/** An empty new slug takes the old one off the lists. */
function renameInLists({ project_disabled }: SkillsDocument, oldSlug: string, newSlug: string) {
  const lists = Object.entries(project_disabled).map(([projectId, slugs]) => [
    projectId,
    slugs.map((slug) => (slug === oldSlug ? newSlug : slug)),
  ]);
  return normalizeDisabledLists(Object.fromEntries(lists));
}

export function withoutSkill(doc: SkillsDocument, slug: string): SkillsDocument {
  const skills = doc.skills.filter((entry) => entry.builtin || entry.slug !== slug);
  return { ...doc, skills, project_disabled: renameInLists(doc, slug, '') };
}

export function withEnabled(
  doc: SkillsDocument,
  switched: { slug: string; builtin: boolean; enabled: boolean },
): SkillsDocument {
  const { slug, builtin, enabled } = switched;
  const entry = doc.skills.find((other) => other.slug === slug && other.builtin === builtin);
  if (entry)
    return { ...doc, skills: doc.skills.map((other) => (other === entry ? { ...entry, enabled } : other)) };
  return builtin ? { ...doc, skills: [...doc.skills, { slug, builtin, enabled }] } : doc;
}

export interface SaveOptions {
  replaceSlug: string | null;
  builtins: readonly Skill[];
  savedAt: string;
}

export function withSkill(
  doc: SkillsDocument,
  record: Partial<Skill>,
  { replaceSlug, builtins, savedAt }: SaveOptions,
): { doc: SkillsDocument } | { problems: string[] } {
  const reading = readSkill({ ...record, builtin: false });
  if (!reading.skill) return { problems: [READING_PROBLEMS[reading.problem]] };
  const replaced = userSkillsOf(doc).find((other) => other.slug === (replaceSlug ?? reading.skill.slug));
  const others = userSkillsOf(doc).filter((other) => other !== replaced);
  // Earlier versions made other slugs of some names.
  const slug = replaced?.name === reading.skill.name ? replaced.slug : reading.skill.slug;
  const problems = validateSkill({ ...reading.skill, slug }, { others, builtins });
  if (problems.length > 0) return { problems };

  const skill = {
    ...reading.skill,
    slug,
    enabled: record.enabled ?? replaced?.enabled ?? true,
    updated_at: savedAt,
  };
  // Slugs are unique: the toggle of a built-in that is gone would push this skill out at the next load.
  const kept = doc.skills.filter((entry) => !entry.builtin || entry.slug !== slug);
  if (!replaced) return { doc: { ...doc, skills: [...kept, skill] } };
  const skills = kept.map((entry) => (entry === replaced ? skill : entry));
  return { doc: { ...doc, skills, project_disabled: renameInLists(doc, replaced.slug, slug) } };
}

/** The site may drop `source`. It still holds for a skill whose files are the same. */
export function withSourcesOf(local: SkillsDocument, site: SkillsDocument): SkillsDocument {
  const skills = site.skills.map((entry) => {
    if (!isUserSkill(entry) || entry.source) return entry;
    const own = userSkillsOf(local).find(({ slug }) => slug === entry.slug);
    return own?.source && hasSameFiles(own, entry) ? { ...entry, source: own.source } : entry;
  });
  return { ...site, skills };
}

/** A change is later than what it changed, also on a computer whose clock is behind: else the site would undo it. */
export function timeOfChange({ updated_at }: SkillsDocument, nowMs: number): string {
  const justAfter = new Date(Date.parse(updated_at) + 1);
  return (justAfter.getTime() > nowMs ? justAfter : new Date(nowMs)).toISOString();
}
