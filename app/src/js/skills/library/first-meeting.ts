/** What happens when a library that began on this device first sees the account's. */

import { LIMITS } from '../format/limits.ts';
import {
  bytesOfSkills,
  hasSameFiles,
  isUserSkill,
  normalizeDisabledLists,
  type Skill,
  type SkillsDocument,
} from '../format/skill-format.ts';

/** A skill of this device that the account's library couldn't take. It waits here until the user decides. */
export interface SetAsideSkill {
  skill: Skill;
  reason: 'clash' | 'full';
}

function hasRoomFor(skill: Skill, others: readonly Skill[]): boolean {
  return others.length < LIMITS.maxSkills && bytesOfSkills([...others, skill]) <= LIMITS.totalMax;
}

/** The site's copy with what this device adds to it. Where both have a say, the site's stands. */
export function addToSiteCopy(
  local: SkillsDocument,
  site: SkillsDocument,
): { doc: SkillsDocument; setAside: SetAsideSkill[] } {
  const skills = [...site.skills];
  const setAside: SetAsideSkill[] = [];
  for (const entry of local.skills) {
    const namesake = skills.find(({ slug }) => slug === entry.slug);
    if (!isUserSkill(entry)) {
      if (!namesake) skills.push(entry);
    } else if (namesake) {
      if (!isUserSkill(namesake) || !hasSameFiles(namesake, entry))
        setAside.push({ skill: entry, reason: 'clash' });
    } else if (hasRoomFor(entry, skills.filter(isUserSkill))) skills.push(entry);
    else setAside.push({ skill: entry, reason: 'full' });
  }
  const lists = new Map(Object.entries(site.project_disabled));
  for (const [projectId, slugs] of Object.entries(local.project_disabled)) {
    lists.set(projectId, [...(lists.get(projectId) ?? []), ...slugs]);
  }
  const project_disabled = normalizeDisabledLists(Object.fromEntries(lists));
  return { doc: { updated_at: site.updated_at, skills, project_disabled }, setAside };
}

export function describeSetAside({ skill, reason }: SetAsideSkill): string {
  const why = reason === 'clash' ? 'already has another skill of that name' : 'has no room for it';
  return `"${skill.name}" was made on this device, but your account's library ${why}. It is kept here, unused.`;
}
