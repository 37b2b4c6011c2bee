/** What becomes of this device's changes when the site's copy has moved on without them. */

import { byteLength, LIMITS } from '../format/limits.ts';
import {
  isUserSkill,
  normalizeDisabledLists,
  type Skill,
  type SkillsDocument,
} from '../format/skill-format.ts';
import { type DisabledLists, disabledIn, userSkillsOf } from './library-changes.ts';
import { NOTHING_KNOWN, type Outline, outlineOf } from './outline.ts';

const REASONS = Object.freeze({
  clash: 'already has another skill of that name',
  full: 'has no room for it',
  late: 'was changed on another device first',
  key: 'does not have it: another key was in use then',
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

type Entry = SkillsDocument['skills'][number];

function withEntry(doc: SkillsDocument, slug: string, entry: Entry | undefined): SkillsDocument {
  const entries = entry ? [entry] : [];
  const place = doc.skills.findIndex((other) => other.slug === slug);
  const skills = place < 0 ? [...doc.skills, ...entries] : doc.skills.toSpliced(place, 1, ...entries);
  return { ...doc, skills };
}

/**
 * The site's copy with what this device has changed since the last known one. Where both have changed one skill, the site's
 * stands.
 */
export function joinSiteCopy(
  site: SkillsDocument,
  local: SkillsDocument,
  lastKnown: Outline,
): { doc: SkillsDocument; setAside: SetAsideSkill[] } {
  // A copy older than the last one was restored there: what it lacks was deleted by nobody.
  const before = lastKnown.updated_at <= site.updated_at ? lastKnown : NOTHING_KNOWN;
  const [ownOutline, siteOutline] = [outlineOf(local), outlineOf(site)];
  /** Takes this device's value, unless the site's has been changed meanwhile. */
  const settle = <Value>(valueIn: (copy: Outline) => Value): Value =>
    valueIn(valueIn(before) === valueIn(siteOutline) ? ownOutline : siteOutline);

  let doc: SkillsDocument = { ...site, project_disabled: settleDisabledLists(site, local, settle) };
  const setAside: SetAsideSkill[] = [];
  // The site's come first: one that was deleted makes room.
  for (const slug of new Set([...site.skills, ...local.skills].map((entry) => entry.slug))) {
    const [own, theirs] = [local, site].map(({ skills }) => skills.find((entry) => entry.slug === slug));
    const textIn = (copy: Outline) => copy.skills[slug]?.text;
    const ownText = textIn(ownOutline);
    const differs = ownText !== textIn(siteOutline);
    const isOwnTaken = differs && settle(textIn) === ownText;

    const taken = isOwnTaken ? own : theirs;
    const enabled = own && theirs ? settle((copy) => copy.skills[slug]?.enabled) : taken?.enabled;
    const joined = withEntry(doc, slug, taken && { ...taken, enabled: enabled !== false });
    const hasRoom = !isOwnTaken || !own || fits(joined);
    if (hasRoom) doc = joined;
    if (differs && ownText !== textIn(before) && own && isUserSkill(own) && !(isOwnTaken && hasRoom))
      setAside.push({ skill: own, reason: isOwnTaken ? 'full' : theirs ? 'clash' : 'late' });
  }
  return { doc, setAside };
}

function settleDisabledLists(
  site: SkillsDocument,
  local: SkillsDocument,
  settle: (valueIn: (copy: DisabledLists) => boolean) => boolean,
): Record<string, string[]> {
  const projectIds = Object.keys({ ...site.project_disabled, ...local.project_disabled });
  const lists = projectIds.map((projectId) => {
    const slugs = [...disabledIn(site, projectId), ...disabledIn(local, projectId)];
    return [projectId, slugs.filter((slug) => settle((copy) => disabledIn(copy, projectId).includes(slug)))];
  });
  return normalizeDisabledLists(Object.fromEntries(lists));
}

export function describeSetAside({ skill, reason }: SetAsideSkill): string {
  return `"${skill.name}" was made on this device, but your account's library ${REASONS[reason]}. It is kept here, unused.`;
}
