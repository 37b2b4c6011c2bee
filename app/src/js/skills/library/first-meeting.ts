/** What becomes of this device's own skills when its library meets the account's. */

import { byteLength, LIMITS } from '../format/limits.ts';
import {
  hasSameFiles,
  isUserSkill,
  normalizeDisabledLists,
  type Skill,
  type SkillsDocument,
} from '../format/skill-format.ts';
import { userSkillsOf } from './library-changes.ts';

const REASONS = Object.freeze({
  clash: 'already has another skill of that name',
  full: 'has no room for it',
  late: 'was changed on another device first',
});

/** A skill of this device that the account's library couldn't take. It waits here until the user decides. */
export interface SetAsideSkill {
  skill: Skill;
  reason: keyof typeof REASONS;
}

/** The site's limit is one of the document that is sent, which is larger than its files. */
function fits(doc: SkillsDocument): boolean {
  return userSkillsOf(doc).length <= LIMITS.maxSkills && byteLength(JSON.stringify(doc)) <= LIMITS.totalMax;
}

/** The site's copy with what this device adds to it. Where both have a say, the site's stands. */
export function addToSiteCopy(
  site: SkillsDocument,
  local: SkillsDocument,
  newSkills: readonly Skill[],
): { doc: SkillsDocument; setAside: SetAsideSkill[] } {
  const lists = new Map(Object.entries(site.project_disabled));
  for (const [projectId, slugs] of Object.entries(local.project_disabled)) {
    lists.set(projectId, [...(lists.get(projectId) ?? []), ...slugs]);
  }
  const project_disabled = normalizeDisabledLists(Object.fromEntries(lists));
  const isFree = ({ slug }: { slug: string }) => !site.skills.some((other) => other.slug === slug);
  const toggles = local.skills.filter((entry) => entry.builtin && isFree(entry));
  let doc: SkillsDocument = { ...site, skills: [...site.skills, ...toggles], project_disabled };
  const setAside = replacedBy(
    site,
    newSkills.filter((skill) => !isFree(skill)),
  );
  for (const skill of newSkills.filter(isFree)) {
    const joined = { ...doc, skills: [...doc.skills, skill] };
    if (fits(joined)) doc = joined;
    else setAside.push({ skill, reason: 'full' });
  }
  return { doc, setAside };
}

/** Those of the skills that end when the site's copy takes the library's place. */
export function replacedBy(site: SkillsDocument, skills: readonly Skill[]): SetAsideSkill[] {
  return skills.flatMap((skill): SetAsideSkill[] => {
    const namesake = site.skills.find(({ slug }) => slug === skill.slug);
    if (!namesake) return [{ skill, reason: 'late' }];
    return isUserSkill(namesake) && hasSameFiles(namesake, skill) ? [] : [{ skill, reason: 'clash' }];
  });
}

export function describeSetAside({ skill, reason }: SetAsideSkill): string {
  return `"${skill.name}" was made on this device, but your account's library ${REASONS[reason]}. It is kept here, unused.`;
}
