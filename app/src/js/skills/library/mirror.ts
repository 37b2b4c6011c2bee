/** The copy of each account's library in local storage. */

import { accountIdForApiKey } from '../../core/account-key.ts';
import { errorMessage } from '../../core/errors.ts';
import { isRecord, readList, readRecord } from '../../core/outside-values.ts';
import { getRaw, KEYS, setJSON, storedKeys } from '../../core/storage.ts';
import { isUserSkill, normalizeDoc, normalizeSkill, type SkillsDocument } from '../format/skill-format.ts';
import type { KnownCopies, SetAsideSkill } from './joining.ts';
import { userSkillsOf } from './library-changes.ts';
import { type Outline, outlineOf, readOutline, textIdOf } from './outline.ts';

export interface Mirror extends KnownCopies {
  doc: SkillsDocument;
  setAside: SetAsideSkill[];
  /** The site has refused the key when it was last asked. */
  isKeyRefused: boolean;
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

/** Earlier versions noted no more than whether the site had a copy, and later the texts in it. */
function outlineFromEarlier(stored: Record<string, unknown>, doc: SkillsDocument): Outline {
  const texts = stored.texts_at_site === undefined ? null : readList(stored.texts_at_site);
  const skills = doc.skills.filter(
    (entry) => !texts || !isUserSkill(entry) || texts.includes(textIdOf(entry)),
  );
  return outlineOf({ ...doc, skills });
}

export const loadMirror = (apiKey: string): Mirror => readMirror(skillsStorageKey(apiKey));

function readMirror(storageKey: string): Mirror {
  const stored = readRecord(getRaw(storageKey));
  const doc = normalizeDoc(stored);
  const hasMetSite = stored !== null && stored.never_synced !== true;
  return {
    doc,
    atSite: hasMetSite ? (readOutline(stored.at_site) ?? outlineFromEarlier(stored, doc)) : null,
    // An earlier version remembered a single one.
    sent: [stored?.sent].flat().flatMap((copy) => readOutline(copy) ?? []),
    setAside: readSetAside(stored?.set_aside),
    isKeyRefused: stored?.key_refused === true,
  };
}

/** What only this device knows stands beside the document's fields, so that one write keeps both or neither. */
export const saveMirror = (apiKey: string, mirror: Mirror): void =>
  writeMirror(skillsStorageKey(apiKey), mirror);

function writeMirror(storageKey: string, { doc, atSite, sent, setAside, isKeyRefused }: Mirror): void {
  try {
    setJSON(storageKey, {
      ...doc,
      ...(atSite ? { at_site: atSite } : { never_synced: true }),
      ...(sent.length > 0 && { sent }),
      ...(setAside.length > 0 && { set_aside: setAside }),
      ...(isKeyRefused && { key_refused: true }),
    });
  } catch (error) {
    // The change still reaches the helper and the site.
    console.warn('[SKILLS] Could not save the local copy:', errorMessage(error));
  }
}

/**
 * What was written under keys that the site refused and nobody uses any more: a new key of the same account has another
 * mirror. Each is given out once.
 */
export function takeStrandedSkills(keysInUse: readonly string[]): SetAsideSkill[] {
  const used = keysInUse.map(skillsStorageKey);
  const others = storedKeys(`${KEYS.skills}:`).filter((storageKey) => !used.includes(storageKey));
  return others.flatMap((storageKey) => {
    if (readRecord(getRaw(storageKey))?.key_refused !== true) return [];
    const mirror = readMirror(storageKey);
    writeMirror(storageKey, { ...mirror, isKeyRefused: false });
    const unsent = userSkillsOf(mirror.doc).filter(
      (skill) => mirror.atSite?.skills[skill.slug]?.text !== textIdOf(skill),
    );
    return [...mirror.setAside, ...unsent.map((skill) => ({ skill, reason: 'key' }) as const)];
  });
}
