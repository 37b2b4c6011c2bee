/** The rows of the user's skills and of the built-in ones. */

import { openExternalUrl } from '../../core/community-links.ts';
import { el } from '../../ui/dom.ts';
import type { Row } from '../../ui/row-list.ts';
import { badge, button, controls, rowLine, rowSwitch, rowText, tile } from '../../ui/settings-pieces.ts';
import type { Skill, SkillSource } from '../format/skill-format.ts';
import { describeLink, linkFromSource } from '../import/github-link.ts';
import type { BuiltinSkill } from '../library/builtins.ts';
import type { SkillsLibrary } from '../library/skills-library.ts';
import { descriptionLine, sizeFacts } from './pieces.ts';

const SHORT_COMMIT_LENGTH = 7;

export interface RowActions {
  edit(): void;
  checkForUpdate(): void;
}

function projectPill(library: SkillsLibrary, { slug, name }: Skill): HTMLElement | null {
  const project = library.activeProject();
  if (!project) return null;
  const isUsed = !library.isDisabledForProject(slug, project.id);
  const label = isUsed ? 'This project' : 'Off here';
  const pill = button(label, () => library.setDisabledForProject(project.id, slug, isUsed), {
    look: 'skill-pill',
    control: `project:${slug}`,
    name: `${label}: ${name}`,
  });
  pill.title = isUsed
    ? `Used in ${project.name}. Click to turn it off for this project only.`
    : `Turned off for ${project.name}. Click to use it here again.`;
  pill.ariaPressed = String(isUsed);
  return pill;
}

function skillSwitch({ slug, name }: Skill, checked: boolean, set: (enabled: boolean) => void): HTMLElement {
  return rowSwitch(`${name} skill`, `switch:${slug}`, checked, set);
}

function sourceLink(source: SkillSource): HTMLElement {
  const commit = source.commit_sha && ` at ${source.commit_sha.slice(0, SHORT_COMMIT_LENGTH)}`;
  function click(event: Event): void {
    event.preventDefault();
    openExternalUrl(source.url);
  }
  return el(
    'a',
    { href: source.url, title: `Installed from ${source.url}${commit}`, on: { click } },
    `from ${describeLink(linkFromSource(source))}`,
  );
}

function skillRow({ slug }: Skill, enabled: boolean, ...content: HTMLElement[]): HTMLElement {
  return el(
    'div',
    { class: enabled ? 'settings-row skill-row' : 'settings-row skill-row is-off', dataset: { slug } },
    content,
  );
}

function drawUserSkill(
  library: SkillsLibrary,
  skill: Skill,
  isChecking: boolean,
  actions: RowActions,
): HTMLElement {
  const { slug, name, source, enabled } = skill;
  const facts = el(
    'span',
    { class: 'skill-facts' },
    source && sourceLink(source),
    el('span', {}, sizeFacts(skill).join(' · ')),
  );
  const look = 'btn small quiet';
  return skillRow(
    skill,
    enabled,
    tile('file-text'),
    rowText(name, descriptionLine(skill.description, 'No description yet'), facts),
    controls(
      enabled && projectPill(library, skill),
      source &&
        button(isChecking ? 'Checking…' : 'Update', actions.checkForUpdate, {
          look,
          control: `update:${slug}`,
          name: `${isChecking ? 'Checking' : 'Update'} ${name}`,
          busy: isChecking,
        }),
      button('Edit', actions.edit, { look, control: `edit:${slug}`, name: `Edit ${name}` }),
      skillSwitch(skill, enabled, (wanted) => library.setEnabled(slug, wanted)),
    ),
  );
}

function drawBuiltin(library: SkillsLibrary, skill: BuiltinSkill, isReplaced: boolean): HTMLElement {
  const { slug, alwaysOn } = skill;
  const state = alwaysOn && badge('Always on', 'ok');
  const text = rowText(skill.name, descriptionLine(skill.description, '', state));
  if (alwaysOn) return skillRow(skill, true, tile('box'), text);
  const enabled = library.isBuiltinEnabled(slug);
  return skillRow(
    skill,
    enabled,
    tile('box'),
    text,
    isReplaced
      ? badge('Replaced by yours')
      : controls(
          enabled && projectPill(library, skill),
          skillSwitch(skill, enabled, (wanted) => library.setBuiltinEnabled(slug, wanted)),
        ),
  );
}

function drawLoading(): HTMLElement {
  const line = rowLine('Quorvex ships a few skills for common Roblox work. They appear here once loaded.');
  return el(
    'div',
    { class: 'settings-row skill-row is-off' },
    tile('box'),
    rowText('Loading built-in skills…', line),
  );
}

function rowOf(library: SkillsLibrary, skill: Skill, state: unknown, draw: Row['draw']): Row {
  const project = library.activeProject();
  const pill = project && [project.id, project.name, library.isDisabledForProject(skill.slug, project.id)];
  return { key: `skill:${skill.slug}`, shows: [skill, state, pill], draw };
}

export function userSkillRow(
  library: SkillsLibrary,
  skill: Skill,
  isChecking: boolean,
  actions: RowActions,
): Row {
  return rowOf(library, skill, isChecking, () => drawUserSkill(library, skill, isChecking, actions));
}

export function builtinRows(library: SkillsLibrary): Row[] {
  if (library.builtins.length === 0) return [{ key: 'loading', shows: null, draw: drawLoading }];
  return library.builtins.map((skill) => {
    const isReplaced = library.userSkills.some(({ slug }) => slug === skill.slug);
    const state = [library.isBuiltinEnabled(skill.slug), isReplaced];
    return rowOf(library, skill, state, () => drawBuiltin(library, skill, isReplaced));
  });
}
