/** The forms in which skills travel to the agent. */

import type { PromptSkill, SetSkillsFrame } from '../../protocol/frames.ts';
import { byteLength, LIMITS } from '../format/limits.ts';
import { compareTexts, type Skill, skillBody } from '../format/skill-format.ts';

const INLINE_CAP = LIMITS.inlineMax;

const INLINE_HEADER =
  '## Skills\nThe user keeps skills: instructions for how they like things done. Follow a skill whenever its description applies to the task.\n';

export interface InlineSkills {
  text: string;
  /** Slugs. */
  included: string[];
  dropped: string[];
  bytes: number;
  cap: number;
}

const bySlug = (skills: readonly Skill[]) => skills.toSorted((a, b) => compareTexts(a.slug, b.slug));

export function setSkillsMessage(skills: readonly Skill[]): SetSkillsFrame {
  const listed = bySlug(skills).map(
    ({ slug, name, description, builtin, files }): PromptSkill => ({
      slug,
      name,
      description,
      enabled: true,
      builtin,
      files: { ...files },
    }),
  );
  return { type: 'set_skills', skills: listed };
}

/** What the fingerprint is taken of. The same skills give the same text, in whatever order they come. */
export function canonicalSkillsJson(skills: readonly Skill[]): string {
  const listed = bySlug(skills).map(({ slug, name, description, builtin, files }) => {
    const sortedFiles = Object.entries(files).sort(([a], [b]) => compareTexts(a, b));
    return { slug, name, description, builtin, files: Object.fromEntries(sortedFiles) };
  });
  return JSON.stringify(listed);
}

/** For a helper that doesn't read skills itself. A skill is in the text whole or not at all. */
export function renderInlineSkills(skills: readonly Skill[], cap: number = INLINE_CAP): InlineSkills {
  const inline: InlineSkills = { text: '', included: [], dropped: [], bytes: 0, cap };
  for (const skill of skills) {
    const section = `\n### ${skill.name}\nUse when: ${skill.description || 'relevant'}\n\n${skillBody(skill).trim()}\n`;
    const text = (inline.text || INLINE_HEADER) + section;
    const bytes = byteLength(text);
    if (bytes > cap) {
      inline.dropped.push(skill.slug);
      continue;
    }
    inline.included.push(skill.slug);
    inline.text = text;
    inline.bytes = bytes;
  }
  return inline;
}
