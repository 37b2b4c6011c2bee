import { byteLength, bytesOfTexts, formatBytes, LIMITS } from './limits.ts';
import { bytesOfSkills, referencesOf, type Skill, skillBody } from './skill-format.ts';
import { SKILL_MD } from './skill-md.ts';

/** Why a record gave no skill at all. */
export const READING_PROBLEMS = Object.freeze({
  unnamed: 'Give the skill a name.',
  'too-large': `The instructions are over ${formatBytes(LIMITS.skillMdMax)}. Move detail into a reference file or trim it.`,
});

export interface Neighbours {
  /** The user's other skills. */
  others?: readonly Skill[];
  builtins?: readonly Skill[];
}

/** What stands against saving a skill, for the user to read. */
export function validateSkill(
  skill: Skill | null,
  { others = [], builtins = [] }: Neighbours = {},
): string[] {
  if (!skill?.slug) return [READING_PROBLEMS.unnamed];
  const { slug, name, description } = skill;
  const references = referencesOf(skill).map(([, text]) => text);
  const hasSlug = (other: Skill) => other.slug === slug;
  const checks: [fails: boolean, message: string][] = [
    [name.length > LIMITS.nameMax, `Keep the name under ${LIMITS.nameMax} characters.`],
    [!description, 'Add a one-line description so the AI knows when to use it.'],
    [
      description.length > LIMITS.descriptionMax,
      `Keep the description under ${LIMITS.descriptionMax} characters.`,
    ],
    [!skillBody(skill).trim(), 'Write some instructions.'],
    [byteLength(skill.files[SKILL_MD] ?? '') > LIMITS.skillMdMax, READING_PROBLEMS['too-large']],
    [
      references.length > LIMITS.referenceFilesMax,
      `A skill can have up to ${LIMITS.referenceFilesMax} reference files.`,
    ],
    [
      bytesOfTexts(references) > LIMITS.referenceBytesMax,
      `Reference files are over ${formatBytes(LIMITS.referenceBytesMax)} together.`,
    ],
    [others.some(hasSlug), `You already have a skill called "${slug}". Pick another name.`],
    [builtins.some(hasSlug), `"${slug}" is a built-in skill. Pick another name.`],
    [
      !skill.builtin && others.length >= LIMITS.maxSkills,
      `You can have up to ${LIMITS.maxSkills} skills. Delete one to add another.`,
    ],
    [
      bytesOfSkills([...others, skill]) > LIMITS.totalMax,
      `All your skills together can use up to ${formatBytes(LIMITS.totalMax)}.`,
    ],
  ];
  return checks.filter(([fails]) => fails).map(([, message]) => message);
}
