/** The card that shows what a GitHub link offers, and installs what the user ticks. */

import { errorMessage } from '../../core/errors.ts';
import { counted } from '../../core/text.ts';
import { el } from '../../ui/dom.ts';
import { isComposing } from '../../ui/keys.ts';
import { button, controls, type Notice, rowText } from '../../ui/settings-pieces.ts';
import { speak } from '../../ui/speak.ts';
import type { Skill } from '../format/skill-format.ts';
import { type ResolvedSkillLink, resolveSkillLink, type SkillCandidate } from '../import/github-import.ts';
import { parseSkillLink } from '../import/github-link.ts';
import type { SkillsLibrary } from '../library/skills-library.ts';
import {
  descriptionLine,
  noticeBlocks,
  OTHER_ACCOUNT,
  sizeFacts,
  stackedCard,
  TRUST_LINE,
} from './pieces.ts';

/** A candidate that the library refuses doesn't stop the others. */
function installAll(library: SkillsLibrary, candidates: readonly SkillCandidate[], label: string): Notice {
  // Holds what was saved in this run, both for the closing message and to tell a namesake from the
  // user's older copy.
  const installed: Skill[] = [];
  const problems: string[] = [];
  for (const { skill } of candidates) {
    // The user's own copy is replaced, but not what has come with the same link: it counts as another skill.
    const isNamesake = installed.some(({ slug }) => slug === skill.slug);
    // If two ticked candidates have the slug "notes", the first names "notes" as the one to
    // replace and the second passes an empty slug. An empty answer means saved; of several
    // problems the first is reported.
    const [problem] = library.upsertSkill(skill, isNamesake ? '' : skill.slug);
    if (problem) problems.push(`${skill.name}: ${problem}`);
    else installed.push(skill);
  }
  // Counts over all ticked candidates, including those that the library refused.
  const skipped = candidates.flatMap(({ stripped }) => stripped).length;
  const files = counted(
    skipped,
    "file that isn't Markdown (scripts, images and the like) was",
    "files that aren't Markdown (scripts, images and the like) were",
  );
  const details = skipped > 0 ? [`${files} skipped.`, ...problems] : problems;
  // Also reached when each candidate was refused; the reasons then stand in `details`.
  if (installed.length === 0) return { kind: 'error', text: 'Nothing was installed.', details };
  const what = installed.length === 1 ? installed[0]?.name : `${installed.length} skills`;
  return { kind: problems.length > 0 ? 'warn' : 'ok', text: `Installed ${what} from ${label}.`, details };
}

function describeFound({ candidates, label }: ResolvedSkillLink): string {
  const found = `${counted(candidates.length, 'skill', 'skills')} found in ${label}.`;
  return candidates.length > 1 ? `${found} Choose which to install.` : found;
}

/**
 * Goes from a link to a preview to an installation. `preview` fills `resolved` and `selected`,
 * `render` draws the outcome from them, the boxes change `selected`, and `install` hands the
 * ticked candidates to the library and the resulting notice to `close`.
 */
export class LinkImport {
  readonly element: HTMLElement;
  private loading = false;
  private error = '';
  /**
   * Null until a preview succeeds and again while the next one runs; the install button is
   * disabled as long as it is.
   */
  private resolved: ResolvedSkillLink | null = null;
  /** The account under which the preview was asked for. */
  private accountId = '';
  /** The paths of the ticked candidates. */
  private selected = new Set<string>();

  /**
   * Enter that ends the composing of a character must not start a preview.
   */
  private readonly input = el('input', {
    id: 'skill-link-input',
    class: 'input',
    autocomplete: 'off',
    spellcheck: false,
    placeholder: 'https://github.com/owner/repo or a link to a skill folder, SKILL.md or gist',
    attrs: { 'aria-label': 'GitHub link' },
    on: { keydown: (event) => event.key === 'Enter' && !isComposing(event) && this.preview() },
  });
  private readonly previewButton = button('Preview', () => this.preview());
  private readonly outcome = el('div', { class: 'skill-stack' });
  private readonly installButton = button('Install', () => this.install(), { look: 'btn primary' });

  constructor(
    private readonly library: SkillsLibrary,
    private readonly fetchImpl: typeof fetch,
    private readonly close: (notice?: Notice) => void,
  ) {
    this.element = stackedCard(
      'skill-link-import',
      'Import from a link',
      'Paste a GitHub link. Only the Markdown is installed: scripts and images are skipped.',
      el(
        'div',
        { class: 'field' },
        el('div', { class: 'skill-link-field' }, this.input, this.previewButton),
        el('span', { class: 'hint' }, TRUST_LINE),
      ),
      this.outcome,
      controls(
        button('Cancel', () => close(), { look: 'btn quiet' }),
        this.installButton,
      ),
    );
    // Needed for the first state too: it disables the install button, as nothing is resolved yet.
    this.render();
  }

  /**
   * The browser's own scrolling on focus is held back, so that the whole card is brought into view
   * and not just the field.
   */
  focus(): void {
    this.input.focus({ preventScroll: true });
    this.element.scrollIntoView({ block: 'nearest' });
  }

  /**
   * Builds the outcome anew from the fields, so ticks have to live in `selected` and not in the
   * boxes. The input is left alone and keeps its text.
   */
  render(): void {
    const { loading, previewButton, resolved } = this;
    previewButton.replaceChildren(...(loading ? [el('span', { class: 'spin' }), 'Looking…'] : ['Preview']));
    previewButton.classList.toggle('loading', loading);
    previewButton.disabled = loading;
    this.outcome.replaceChildren(
      ...noticeBlocks('error', this.error ? [this.error] : []),
      ...(resolved ? this.offer(resolved) : []),
    );
    this.labelInstallButton();
  }

  /**
   * Stands apart from `render` so that a tick can update the label without replacing the box that
   * has the focus. Three ticks give "Install 3 skills", one or none gives "Install"; with none the
   * button still works, and `install` explains what is missing.
   */
  private labelInstallButton(): void {
    const ticked = this.resolved ? this.selected.size : 0;
    this.installButton.textContent = ticked > 1 ? `Install ${ticked} skills` : 'Install';
    this.installButton.disabled = !this.resolved;
  }

  private offer(resolved: ResolvedSkillLink): HTMLElement[] {
    const { candidates, notices } = resolved;
    const isChoice = candidates.length > 1;
    return [
      el('span', {}, describeFound(resolved)),
      el(
        'div',
        {
          class: 'skill-candidates',
          attrs: isChoice ? { role: 'group', 'aria-label': 'Skills to install' } : {},
        },
        candidates.map((candidate) => this.candidateEntry(candidate)),
      ),
      ...noticeBlocks('warn', notices),
    ];
  }

  /**
   * The path tells candidates apart, since two from one link can share a slug.
   */
  private candidateEntry({ skill, path, stripped, notices }: SkillCandidate): HTMLElement {
    const change = () => {
      if (box.checked) this.selected.add(path);
      else this.selected.delete(path);
      this.labelInstallButton();
    };
    const box = el('input', {
      type: 'checkbox',
      checked: this.selected.has(path),
      attrs: { 'aria-label': `Install ${skill.name}` },
      dataset: { control: `candidate:${path}` },
      on: { change },
    });
    // Parts that don't apply are `false` and drop out before joining, which leaves for example
    // "2.4 KB · 2 refs · replaces your copy".
    const facts = [
      ...sizeFacts(skill),
      stripped.length > 0 && `${stripped.length} non-Markdown skipped`,
      this.library.userSkills.some(({ slug }) => slug === skill.slug) && 'replaces your copy',
    ];
    return el(
      'label',
      { class: 'skill-candidate' },
      box,
      rowText(
        skill.name,
        descriptionLine(skill.description, 'No description'),
        el('span', { class: 'skill-facts' }, facts.filter(Boolean).join(' · ')),
        ...notices.map((notice) => el('span', { class: 'settings-row-desc skill-warning' }, notice)),
      ),
    );
  }

  /** An answer that comes after the card was closed is drawn where nobody sees it. */
  private async preview(): Promise<void> {
    // The disabled button doesn't stop Enter in the field, so a second preview has to be turned
    // away here.
    if (this.loading) return;
    this.loading = true;
    this.error = '';
    // Cleared before the wait, so that the offer of an earlier link can't be installed while a new
    // one is looked up.
    this.resolved = null;
    // Noted before the wait: if the account changes while the answer is out, `install` sees the
    // difference.
    this.accountId = this.library.accountId;
    this.render();
    try {
      // The link is parsed inside the `try`, so an error thrown for the link shows in the card
      // just as one from fetching does.
      this.resolved = await resolveSkillLink(parseSkillLink(this.input.value), this.fetchImpl);
      // All candidates start ticked, so a link to a single skill needs no choice.
      this.selected = new Set(this.resolved.candidates.map(({ path }) => path));
    } catch (error) {
      this.error = errorMessage(error);
    }
    this.loading = false;
    this.render();
    if (this.resolved) speak(describeFound(this.resolved));
    this.element.scrollIntoView({ block: 'nearest' });
  }

  private install(): void {
    if (!this.resolved) return;
    // Filtering the candidates keeps the order of the link, whatever order the boxes were ticked
    // in.
    const ticked = this.resolved.candidates.filter(({ path }) => this.selected.has(path));
    // The preview says what it would replace in one account's library. Under another account
    // nothing is installed, and this message comes before the one about missing ticks.
    const isElsewhere = this.library.accountId !== this.accountId;
    if (ticked.length > 0 && !isElsewhere) {
      this.close(installAll(this.library, ticked, this.resolved.label));
      return;
    }
    this.error = isElsewhere ? OTHER_ACCOUNT : 'Pick at least one skill to install.';
    this.render();
    // `render` puts the error first in the outcome, above a list that may be long, so it is
    // scrolled into sight.
    this.outcome.firstElementChild?.scrollIntoView({ block: 'nearest' });
  }
}
