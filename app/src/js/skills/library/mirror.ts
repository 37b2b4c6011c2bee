/** The copy of each account's library in local storage. */

import { accountIdForApiKey } from '../../core/account-key.ts';
import { errorMessage } from '../../core/errors.ts';
import { isRecord, readList, readRecord, readText } from '../../core/outside-values.ts';
import { getRaw, KEYS, setJSON } from '../../core/storage.ts';
import { textHash } from '../../core/text-hash.ts';
import {
  isUserSkill,
  normalizeDoc,
  normalizeSkill,
  type Skill,
  type SkillsDocument,
} from '../format/skill-format.ts';
import type { SetAsideSkill } from './first-meeting.ts';

export interface Mirror {
  doc: SkillsDocument;
  /** The site has taken this device's skills. Until then they are added to its copy, whichever is the newer. */
  hasMetSite: boolean;
  /** Until then: the times of the site's copies that the document goes on from. */
  basedOn: string[];
  /** The texts of the site's copy when it was last heard of. */
  textsAtSite: string[];
  setAside: SetAsideSkill[];
}

/** Names the text of a skill, its name and description included. */
export const textIdOf = ({ files }: Skill): string => textHash(JSON.stringify(files));

export const textIdsOf = ({ skills }: SkillsDocument): string[] => skills.filter(isUserSkill).map(textIdOf);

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

export function loadMirror(apiKey: string): Mirror {
  const stored = readRecord(getRaw(skillsStorageKey(apiKey)));
  const doc = normalizeDoc(stored);
  const hasMetSite = stored !== null && stored.never_synced !== true;
  // Earlier versions noted no texts. As unknown ones, all that has changed elsewhere meanwhile would be set aside.
  const textsAtSite = stored?.texts_at_site ?? (hasMetSite ? textIdsOf(doc) : []);
  return {
    doc,
    hasMetSite,
    basedOn: readList(stored?.based_on).map(readText),
    textsAtSite: readList(textsAtSite).map(readText),
    setAside: readSetAside(stored?.set_aside),
  };
}

/** What only this device knows stands beside the document's fields, so that one write keeps both or neither. */
export function saveMirror(apiKey: string, mirror: Mirror): void {
  const { doc, hasMetSite, basedOn, textsAtSite, setAside } = mirror;
  try {
    setJSON(skillsStorageKey(apiKey), {
      ...doc,
      ...(!hasMetSite && { never_synced: true, based_on: basedOn }),
      texts_at_site: textsAtSite,
      ...(setAside.length > 0 && { set_aside: setAside }),
    });
  } catch (error) {
    // The change still reaches the helper and the site.
    console.warn('[SKILLS] Could not save the local copy:', errorMessage(error));
  }
}
