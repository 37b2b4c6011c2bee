/** What a copy of the library held, in short: enough to tell later what has been changed since, and by whom. */

import { asRecord, readText } from '../../core/outside-values.ts';
import { textHash } from '../../core/text-hash.ts';
import {
  type BuiltinToggle,
  isUserSkill,
  normalizeDisabledLists,
  type Skill,
  type SkillsDocument,
} from '../format/skill-format.ts';

export interface Outline {
  updated_at: string;
  /** The skills by slug. */
  skills: Record<string, { text: string; enabled: boolean }>;
  project_disabled: Record<string, string[]>;
}

export const NOTHING_KNOWN: Outline = { updated_at: '', skills: {}, project_disabled: {} };

/** Names the text of a skill, its name and description included. */
export const textIdOf = ({ files }: Skill): string => textHash(JSON.stringify(files));

/** The switch of a built-in skill has no text. */
const textOf = (entry: Skill | BuiltinToggle): string => (isUserSkill(entry) ? textIdOf(entry) : '');

export function outlineOf({ updated_at, skills, project_disabled }: SkillsDocument): Outline {
  const entries = skills.map((entry) => [entry.slug, { text: textOf(entry), enabled: entry.enabled }]);
  return { updated_at, skills: Object.fromEntries(entries), project_disabled };
}

export function readOutline(stored: unknown): Outline {
  const value = asRecord(stored);
  const skills = Object.entries(asRecord(value.skills)).map(([slug, entry]) => {
    const { text, enabled } = asRecord(entry);
    return [slug, { text: readText(text), enabled: enabled !== false }];
  });
  return {
    updated_at: readText(value.updated_at),
    skills: Object.fromEntries(skills),
    project_disabled: normalizeDisabledLists(value.project_disabled),
  };
}

export function isSameOutline(first: Outline, second: Outline): boolean {
  return JSON.stringify(first) === JSON.stringify(second);
}
