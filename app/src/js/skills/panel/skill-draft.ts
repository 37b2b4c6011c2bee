/** A skill while it is being edited, and the skill that saving it makes. */

import { readList, readText } from '../../core/outside-values.ts';
import { counted } from '../../core/text.ts';
import { formatBytes, LIMITS } from '../format/limits.ts';
import {
  REFERENCES_FOLDER,
  readSkill,
  referencesOf,
  type Skill,
  type SkillSource,
} from '../format/skill-format.ts';
import { emitSkillMd, parseFrontmatter, SKILL_MD } from '../format/skill-md.ts';
import { type Neighbours, READING_PROBLEMS, validateSkill } from '../format/validate-skill.ts';
import { nameOf } from '../import/paths.ts';

export interface SkillDraft {
  name: string;
  description: string;
  body: string;
  /** The front matter has no fields in the editor, and outlasts it all the same. */
  attrs: Record<string, string>;
  references: Map<string, string>;
  enabled: boolean;
  source?: SkillSource;
}

export function draftOf(skill: Skill | null): SkillDraft {
  const { body, attrs } = parseFrontmatter(skill?.files[SKILL_MD] ?? '');
  const { name = '', description = '', enabled = true, source } = skill ?? {};
  return {
    name,
    description,
    body,
    attrs,
    references: new Map(skill ? referencesOf(skill) : []),
    enabled,
    source,
  };
}

type WrittenTexts = Pick<SkillDraft, 'name' | 'description' | 'body' | 'references'>;

export const describeTexts = ({ name, description, body, references }: SkillDraft): object => ({
  name,
  description,
  body,
  references: [...references],
});

/** The texts that `describeTexts` gave before a restart. */
export function readTexts(stored: Record<string, unknown>): WrittenTexts {
  const references = readList(stored.references).map((entry) => readList(entry).map(readText));
  return {
    name: readText(stored.name),
    description: readText(stored.description),
    body: readText(stored.body),
    references: new Map(references.map(([path = '', text = '']) => [path, text])),
  };
}

/** A file replaces the one of its name in any letter case; a further one is taken while there is room. */
export function addReference({ references }: SkillDraft, fileName: string, text: string): void {
  const path = REFERENCES_FOLDER + fileName;
  const namesake = [...references.keys()].find((other) => other.toLowerCase() === path.toLowerCase());
  if (namesake) references.delete(namesake);
  if (references.size < LIMITS.referenceFilesMax) references.set(path, text);
}

export function buildSkill(
  draft: SkillDraft,
  neighbours: Neighbours,
): { skill: Skill } | { errors: string[] } {
  const { name, description, enabled, source } = draft;
  const files = {
    [SKILL_MD]: emitSkillMd({ ...draft, name: name || 'skill' }),
    ...Object.fromEntries(draft.references),
  };
  const reading = readSkill({ name, description, enabled, source, files });
  if (!reading.skill) return { errors: [READING_PROBLEMS[reading.problem]] };
  const errors = validateSkill(reading.skill, neighbours);
  return errors.length > 0 ? { errors } : reading;
}

/** Names the draft's reference files that the saved skill doesn't hold; nothing when it holds all. */
export function describeDropped(draft: SkillDraft, saved: Skill): string[] {
  const dropped = [...draft.references.keys()].filter((path) => !(path in saved.files)).map(nameOf);
  if (dropped.length === 0) return [];
  return [
    `${counted(dropped.length, 'reference file was', 'reference files were')} left out: ${dropped.join(', ')}.`,
    `Reference files can use ${formatBytes(LIMITS.referenceBytesMax)} together. Their names start with a letter or digit and hold only letters, digits, ".", "_" and "-".`,
  ];
}
