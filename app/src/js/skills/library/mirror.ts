/** The copy of each account's library in local storage. */

import { errorMessage } from '../../core/errors.ts';
import { isRecord, readList, readRecord } from '../../core/outside-values.ts';
import { getRaw, KEYS, setJSON } from '../../core/storage.ts';
import { EMPTY_TEXT_HASH, hashStringInto } from '../../core/text-hash.ts';
import { normalizeDoc, normalizeSkill, type SkillsDocument } from '../format/skill-format.ts';
import type { SetAsideSkill } from './first-meeting.ts';

const SECOND_LANE_START = 0x9747b28c;

export interface Mirror {
  doc: SkillsDocument;
  /** Until it has, the document's time says nothing about which of the two is the newer. */
  hasMetSite: boolean;
  setAside: SetAsideSkill[];
}

/** Names an account without giving its key away. */
export function accountIdForApiKey(apiKey: string): string {
  const key = apiKey.trim();
  if (!key) return 'anon';
  const lanes = [EMPTY_TEXT_HASH, SECOND_LANE_START].map((start) => hashStringInto(start, key));
  return lanes.map((lane) => lane.toString(16).padStart(8, '0')).join('');
}

export function skillsStorageKey(apiKey: string): string {
  return `${KEYS.skills}:${accountIdForApiKey(apiKey)}`;
}

function readSetAside(value: unknown): SetAsideSkill[] {
  return readList(value)
    .filter(isRecord)
    .flatMap((entry) => {
      const skill = normalizeSkill(entry.skill);
      return skill ? [{ skill, reason: entry.reason === 'clash' ? 'clash' : 'full' }] : [];
    });
}

export function loadMirror(apiKey: string): Mirror {
  const stored = readRecord(getRaw(skillsStorageKey(apiKey)));
  return {
    doc: normalizeDoc(stored),
    hasMetSite: stored !== null && stored.never_synced !== true,
    setAside: readSetAside(stored?.set_aside),
  };
}

/** What only this device knows stands beside the document's fields, so that one write keeps both or neither. */
export function saveMirror(apiKey: string, { doc, hasMetSite, setAside }: Mirror): void {
  try {
    setJSON(skillsStorageKey(apiKey), {
      ...doc,
      ...(!hasMetSite && { never_synced: true }),
      ...(setAside.length > 0 && { set_aside: setAside }),
    });
  } catch (error) {
    // The change still reaches the helper and the site.
    console.warn('[SKILLS] Could not save the local copy:', errorMessage(error));
  }
}
