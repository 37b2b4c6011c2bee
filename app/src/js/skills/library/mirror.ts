/** The copy of each account's library in local storage. */

import { accountIdForApiKey } from '../../core/account-key.ts';
import { errorMessage } from '../../core/errors.ts';
import { isRecord, readList, readRecord } from '../../core/outside-values.ts';
import { getRaw, KEYS, setJSON } from '../../core/storage.ts';
import { isUserSkill, normalizeDoc, normalizeSkill, type SkillsDocument } from '../format/skill-format.ts';
import type { KnownCopies, SetAsideSkill } from './joining.ts';
import { type Outline, outlineOf, readOutline, textIdOf } from './outline.ts';

export interface Mirror extends KnownCopies {
  doc: SkillsDocument;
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
      const reason = (['clash', 'late'] as const).find((known) => known === entry.reason) ?? 'full';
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

export function loadMirror(apiKey: string): Mirror {
  const stored = readRecord(getRaw(skillsStorageKey(apiKey)));
  const doc = normalizeDoc(stored);
  const hasMetSite = stored !== null && stored.never_synced !== true;
  return {
    doc,
    atSite: hasMetSite ? (readOutline(stored.at_site) ?? outlineFromEarlier(stored, doc)) : null,
    sent: readOutline(stored?.sent),
    setAside: readSetAside(stored?.set_aside),
  };
}

/** What only this device knows stands beside the document's fields, so that one write keeps both or neither. */
export function saveMirror(apiKey: string, { doc, atSite, sent, setAside }: Mirror): void {
  try {
    setJSON(skillsStorageKey(apiKey), {
      ...doc,
      ...(atSite ? { at_site: atSite } : { never_synced: true }),
      ...(sent && { sent }),
      ...(setAside.length > 0 && { set_aside: setAside }),
    });
  } catch (error) {
    // The change still reaches the helper and the site.
    console.warn('[SKILLS] Could not save the local copy:', errorMessage(error));
  }
}
