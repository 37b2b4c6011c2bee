/** The copy of each account's library in local storage. */

import { accountIdForApiKey } from '../../core/account-key.ts';
import { errorMessage } from '../../core/errors.ts';
import { isRecord, readList, readRecord } from '../../core/outside-values.ts';
import { getRaw, KEYS, remove, setJSON, storedKeys } from '../../core/storage.ts';
import { isUserSkill, normalizeDoc, normalizeSkill, type SkillsDocument } from '../format/skill-format.ts';
import type { SetAsideSkill } from './joining.ts';
import { userSkillsOf } from './library-changes.ts';
import { type Outline, outlineOf, readOutline, textIdOf } from './outline.ts';

export interface Mirror {
  doc: SkillsDocument;
  /** The site's copy when it was last heard of, from which this device's library goes on. */
  atSite: Outline;
  setAside: SetAsideSkill[];
}

export function skillsStorageKey(apiKey: string): string {
  return `${KEYS.skills}:${accountIdForApiKey(apiKey)}`;
}

function readSetAside(value: unknown): SetAsideSkill[] {
  return readList(value)
    .filter(isRecord)
    .flatMap((entry) => {
      const skill = normalizeSkill(entry.skill);
      const reason = (['clash', 'late', 'key'] as const).find((known) => known === entry.reason) ?? 'full';
      return skill ? [{ skill, reason }] : [];
    });
}

export const loadMirror = (apiKey: string): Mirror => readMirror(skillsStorageKey(apiKey));

function readMirror(storageKey: string): Mirror {
  const stored = readRecord(getRaw(storageKey));
  const doc = normalizeDoc(stored);
  const { at_site, never_synced, texts_at_site } = stored ?? {};
  const isNoted = at_site || never_synced || storageKey === skillsStorageKey('');
  // An earlier version's library was the site's, but for the texts that it knew to be unsent.
  const sent = doc.skills.filter(
    (entry) => !texts_at_site || !isUserSkill(entry) || readList(texts_at_site).includes(textIdOf(entry)),
  );
  return {
    doc,
    atSite: isNoted ? readOutline(at_site) : outlineOf({ ...doc, skills: sent }),
    setAside: readSetAside(stored?.set_aside),
  };
}

/** What only this device knows stands beside the document's fields, so that one write keeps both or neither. */
export function saveMirror(apiKey: string, { doc, atSite, setAside }: Mirror): void {
  try {
    setJSON(skillsStorageKey(apiKey), {
      ...doc,
      at_site: atSite,
      ...(setAside.length > 0 && { set_aside: setAside }),
    });
  } catch (error) {
    // The change still reaches the helper and the site.
    console.warn('[SKILLS] Could not save the local copy:', errorMessage(error));
  }
}

/**
 * Clears away the libraries of keys that nobody uses any more, and gives what no site has taken of them. Every sign-in
 * brings a new key, also to the same account.
 */
export function takeLeftSkills(keysInUse: readonly string[]): SetAsideSkill[] {
  const used = keysInUse.map(skillsStorageKey);
  const others = storedKeys(`${KEYS.skills}:`).filter((storageKey) => !used.includes(storageKey));
  return others.flatMap((storageKey) => {
    const { doc, atSite, setAside } = readMirror(storageKey);
    remove(storageKey);
    const unsent = userSkillsOf(doc).filter((skill) => atSite.skills[skill.slug]?.text !== textIdOf(skill));
    return [...setAside, ...unsent.map((skill) => ({ skill, reason: 'key' }) as const)];
  });
}
