/** What stands below the picker's search field: a provider's models, the starred ones, or the way to get some. */
import type { Hub } from '../../core/hub.ts';
import type { ProviderId } from '../../core/records.ts';
import * as catalog from '../../models/model-catalog.ts';
import { type Child, el } from '../../ui/dom.ts';
import { getComposerDropdownModelMetaHtml } from './cost-marks.ts';
import { createComposerDropdownNote, createModelRow, type ModelRowDescriptor } from './dropdown-item.ts';
import { getComposerModelProviderLabel, type MenuData, type ModelOption } from './menu-data.ts';
import { getComposerStarredRows, readComposerStarredModels } from './starred-presets.ts';

/**
 * Nine, because the shortcut handler accepts a single digit from 1 to 9; a tenth row could show a
 * hint that no key press would answer.
 */
export const MODEL_PICKER_SHORTCUT_ROW_LIMIT = 9;

/**
 * The two omitted fields are filled in by createList, since the hint depends on a row's place in
 * the finished list and neither caller knows that place.
 */
type ListedModel = Omit<ModelRowDescriptor, 'shortcutHint' | 'recommended'>;

/**
 * Takes a zero-based index, so index 0 gives "⌘1" on a Mac and "Ctrl 1" elsewhere. The choice
 * affects the label only; the key handler takes either modifier on every platform.
 */
function getComposerModelShortcutLabel(index: number): string {
  const isMac = /mac/i.test(navigator.platform) || document.body.classList.contains('platform-darwin');
  return `${isMac ? '⌘' : 'Ctrl '}${index + 1}`;
}

/**
 * The query must already be in lower case, as only the words are lowered here. An empty query
 * matches everything, and because the words are joined by a space, a query may run from the end of
 * one into the start of the next.
 */
const matches = (query: string, ...words: string[]) => words.join(' ').toLowerCase().includes(query);

function createPanel(name: string, className: string, ...content: Child[]): HTMLElement {
  const attrs = { role: 'tabpanel', 'aria-label': name };
  return el('div', { class: `composer-dropdown-submenu ${className}`.trim(), attrs }, content);
}

const createEmptyLine = (text: string) => el('div', { class: 'composer-dropdown-submenu-empty' }, text);

function createList(name: string, models: readonly ListedModel[]): HTMLElement {
  // Disabled models get no number, in step with the shortcut handler, which counts only rows
  // without is-disabled. With three models of which the second is disabled, the first shows 1 and
  // the third shows 2.
  const withShortcut = models.filter(({ disabled }) => !disabled).slice(0, MODEL_PICKER_SHORTCUT_ROW_LIMIT);
  const rows = models.map((model) => {
    // Compares by identity, so a model starred with two efforts, which makes two objects of the
    // same value, gets a number for each row.
    const index = withShortcut.indexOf(model);
    return createModelRow({
      ...model,
      recommended: catalog.isPickerRecommendedModel(model.value),
      shortcutHint: index < 0 ? '' : getComposerModelShortcutLabel(index),
    });
  });
  const attrs = { role: 'listbox', 'aria-label': name };
  return el('div', { class: 'composer-dropdown-submenu-list', attrs }, rows);
}

export function createComposerDropdownSubmenu(
  hub: Hub,
  provider: ProviderId,
  options: readonly ModelOption[],
  query: string,
): HTMLElement {
  const name = `${getComposerModelProviderLabel(provider)} models`;
  const found = options.filter(({ label, value }) => matches(query, label, value));
  if (found.length === 0) {
    // An empty provider and a search without a hit look alike in `found`; the length of the
    // unfiltered options tells them apart.
    return createPanel(name, '', createEmptyLine(options.length > 0 ? 'No matches' : 'No models available'));
  }

  const managed = hub.isUseQuorvexCreditsEnabled();
  const presets = readComposerStarredModels(hub);
  // The star is lit if any preset of the current route has this model, whatever its effort.
  // Description and featured mark come from the credits table, so they stay undefined on the
  // subscription route.
  const models = found.map((option): ListedModel => {
    const meta = managed ? catalog.QUORVEX_CREDITS_MODEL_MENU_META[option.value] : undefined;
    return {
      ...option,
      metaHtml: getComposerDropdownModelMetaHtml(hub, option.value),
      subText: meta?.description,
      featured: meta?.featured,
      starred: presets.some(({ model }) => model === option.value),
    };
  });
  const isLimited = provider === 'codex' && !managed && hub.isCodexFreeAccount();
  const note = isLimited && createComposerDropdownNote(catalog.CODEX_FREE_HIDDEN_MODELS_NOTE);
  return createPanel(name, '', createList(name, models), note);
}

export function createComposerStarredSubmenu(hub: Hub, data: MenuData, query: string): HTMLElement {
  // The provider's label is searched too, so typing a provider's name narrows this mixed list to
  // its models.
  const models = getComposerStarredRows(hub, data)
    .filter(({ option }) =>
      matches(query, option.label, option.value, getComposerModelProviderLabel(option.provider)),
    )
    .map(({ option, effort }): ListedModel => {
      // An effort that normalizes to nothing is shown as its raw text instead of a label.
      const level = catalog.normalizeReasoningLevel(effort);
      // A model can have several rows here, so being the selected model is not enough: a preset
      // with an effort is marked only while that effort is the model's current level. A preset
      // without one is marked whenever its model is selected.
      return {
        ...option,
        selected: option.selected && (!effort || effort === hub.getReasoningLevelForModel(option.value)),
        detail: level ? catalog.REASONING_LEVEL_LABELS[level] : effort,
        starred: true,
        presetEffort: effort,
      };
    });
  const whyEmpty = query
    ? 'No matches'
    : 'Star a model to pin it here together with its effort, then pick it in one click.';
  const name = 'Starred models';
  const content = models.length > 0 ? createList(name, models) : createEmptyLine(whyEmpty);
  return createPanel(name, 'composer-model-picker-starred', content);
}

export function createComposerModelPickerSetupPanel({ addMoreOption }: MenuData): HTMLElement {
  const title = 'No models connected';
  const advice = addMoreOption
    ? 'Sign in to ChatGPT or Claude to use your own subscription, or switch to Quorvex Credits.'
    : 'Models will appear here once your account is ready.';
  // Without an addMoreOption there is nothing to lead to, so the button is left out and the advice
  // changes with it. Its data-value is that option's value.
  const button =
    addMoreOption &&
    el(
      'button',
      {
        class: 'btn small composer-model-picker-setup-button',
        type: 'button',
        dataset: { value: addMoreOption.value },
      },
      'Add models',
    );
  return createPanel(
    title,
    'composer-model-picker-setup',
    el('b', {}, title),
    el('span', {}, advice),
    button,
  );
}
