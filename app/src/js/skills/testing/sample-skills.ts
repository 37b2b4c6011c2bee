import { normalizeSkill, type Skill } from '../format/skill-format.ts';

export function testSkill(name: string, body = 'Do it so.', fields: Partial<Skill> = {}): Skill {
  const files = { 'SKILL.md': body, ...fields.files };
  const skill = normalizeSkill({ name, description: `About ${name}`, ...fields, files });
  if (!skill) throw new Error(`"${name}" makes no skill`);
  return skill;
}

export const slugsOf = (skills: readonly { slug: string }[] = []): string[] => skills.map(({ slug }) => slug);
