/** What the model dropdown's menu shows: route, tabs, search, the open tab's list and the effort card. */
import { accountOnScreen } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';
import { counted } from '../../core/text.ts';
import { byId, closestToTarget, el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { replaceChanged } from '../../ui/replace-changed.ts';
import { speak } from '../../ui/speak.ts';
import { hasComposerEffortLadder } from './effort.ts';
import { EffortCard } from './effort-card.ts';
import {
  getComposerModelMenuData,
  getComposerModelPickerOpenTabs,
  getComposerModelProviderLabel,
  getInitialComposerModelMenuProvider,
  type MenuData,
  type PickerTab,
  providersWithModels,
  resolveComposerModelPickerTab,
  STARRED_TAB,
} from './menu-data.ts';
import {
  createComposerDropdownSubmenu,
  createComposerModelPickerSetupPanel,
  createComposerStarredSubmenu,
} from './model-lists.ts';
import {
  handleComposerModelPickerKeydown,
  handleComposerModelPickerShortcut,
  KEYS_DESCRIPTION,
} from './picker-keys.ts';
import {
  createComposerDropdownProviderAction,
  createComposerDropdownProviderButton,
  createComposerStarredTabButton,
} from './picker-tabs.ts';
import { stepFrom } from './plain-menu.ts';
import { createComposerSubscriptionToggle, showRoute } from './route-toggle.ts';
import { getComposerStarredRows, toggleComposerModelStar } from './starred-presets.ts';

/**
 * Looked up at each use; its value is the selected model, and the picker keeps no copy of it.
 */
const modelSelect = () => byId('model-select', HTMLSelectElement);

/**
 * Holds the open tab and the search text, and derives the rest from the model select and the hub
 * at each render. The elements are built once in the constructor and refilled afterwards, so the
 * search field keeps its text and focus across renders. The owner pairs open with close and passes
 * key presses to handleKeydown.
 */
export class ModelPicker {
  readonly element: HTMLElement;
  readonly effortCard: EffortCard;

  /** Null shows the setup panel. */
  private activeComposerModelMenuProvider: PickerTab | null = null;

  /**
   * Built once and only updated by showRoute.
   */
  private readonly routeToggle: HTMLElement;
  private readonly tabList = el('div', {
    class: 'composer-dropdown-provider-list',
    attrs: { role: 'tablist', 'aria-label': 'Model sources' },
  });
  private readonly tabsEnd = el('div', { class: 'composer-model-picker-tabs-end' });
  private readonly search = el('input', {
    class: 'composer-model-picker-search-input',
    type: 'text',
    autocomplete: 'off',
    spellcheck: false,
    attrs: { 'aria-label': 'Search models', 'aria-description': KEYS_DESCRIPTION },
    on: { input: () => this.filter() },
  });
  private readonly listSlot = el('div', { class: 'composer-model-picker-list-slot' });

  /**
   * One function kept in a field, because removeEventListener in close must be given the very
   * function that open added.
   */
  private readonly _modelPickerShortcutHandler = (event: KeyboardEvent) =>
    handleComposerModelPickerShortcut(event, this.element);

  constructor(
    private readonly hub: Hub,
    chooseRoute: (ownSubscription: boolean) => void,
  ) {
    this.routeToggle = createComposerSubscriptionToggle(chooseRoute);
    this.effortCard = new EffortCard(hub, () => this.focusSearch());
    this.element = el(
      'div',
      { class: 'composer-model-picker', on: { click: (event) => this.onClick(event) } },
      el('div', { class: 'composer-model-picker-mode-slot' }, this.routeToggle),
      el('div', { class: 'composer-model-picker-tabs' }, this.tabList, this.tabsEnd),
      el('div', { class: 'composer-model-picker-search' }, icon('search', { size: 14 }), this.search),
      this.listSlot,
      this.effortCard.element,
    );
  }

  /** Each opening starts afresh: on the starred models if there are any, else on the selected model's tab. */
  open(): void {
    // Counts only presets whose model is listed now; stars for models that are absent from the
    // menu do not open the starred tab.
    const hasPresets = getComposerStarredRows(this.hub, this.readMenuData()).length > 0;
    // Null is a request for a default here: the render that follows resolves it with the selected
    // model, and the setup panel comes up only if it is still null after that.
    this.activeComposerModelMenuProvider = hasPresets ? STARRED_TAB : null;
    this.search.value = '';
    this.renderComposerModelPicker();
    // Listens on window in the capture phase, so the handler gets Ctrl or ⌘ with a digit before
    // the focused element does and can stop it there.
    window.addEventListener('keydown', this._modelPickerShortcutHandler, true);
  }

  close(): void {
    // Left in place, the listener would go on swallowing Ctrl or ⌘ with a digit after the picker
    // is closed.
    window.removeEventListener('keydown', this._modelPickerShortcutHandler, true);
    this.effortCard.endDrag();
  }

  focusSearch(): void {
    this.search.focus({ preventScroll: true });
  }

  /** Called after a change of route. Someone who looks at the starred models goes on looking at them. */
  showSelectedModel(): void {
    if (this.activeComposerModelMenuProvider !== STARRED_TAB) {
      const tab = getInitialComposerModelMenuProvider(modelSelect().value, this.readMenuData());
      // If no tab can be found for the selected model, the old one stays and the render below
      // decides whether it still holds.
      this.activeComposerModelMenuProvider = tab ?? this.activeComposerModelMenuProvider;
    }
    this.renderComposerModelPicker();
  }

  renderComposerModelPicker(): void {
    const { hub } = this;
    const data = this.readMenuData();
    // The remembered tab may have lost its models since the last render, for instance after a
    // change of route, so it is resolved anew against the current data. The result must be stored
    // before the list is drawn, because createPanel reads the field.
    const tab = resolveComposerModelPickerTab(
      this.activeComposerModelMenuProvider,
      data,
      modelSelect().value,
    );
    this.activeComposerModelMenuProvider = tab;
    // Noted before anything is replaced; once a focused row is taken out of the document,
    // activeElement no longer points to it.
    const focused = this.element.contains(document.activeElement) ? document.activeElement : null;

    // Null is passed on while the account's choice of route is unknown, and then neither route is
    // marked.
    showRoute(this.routeToggle, accountOnScreen(hub).choices?.useQuorvexCredits ?? null);
    replaceChanged(this.tabList, [
      createComposerStarredTabButton(tab),
      ...providersWithModels(data).map((provider) =>
        createComposerDropdownProviderButton(hub, provider, tab),
      ),
    ]);
    const { addMoreOption } = data;
    replaceChanged(this.tabsEnd, addMoreOption ? [createComposerDropdownProviderAction(addMoreOption)] : []);
    this.search.placeholder = tab === STARRED_TAB ? 'Search starred…' : 'Search models…';
    this.renderComposerModelPickerList(data);
    this.effortCard.renderComposerEffortCard();
    byId('composer-model-control').classList.toggle('has-effort-slider', hasComposerEffortLadder());

    // Focus is moved only if the element was removed or now sits under something hidden. An
    // element that survived the redraw keeps it.
    if (focused && (!focused.isConnected || focused.closest('.hidden'))) this.focusSuccessorOf(focused);
  }

  handleKeydown(event: KeyboardEvent): void {
    if (event.key === 'Tab') {
      // The default is prevented because the browser would otherwise move the focus on, while Tab
      // is meant to change the list and Shift+Tab to go back.
      event.preventDefault();
      this.cycleComposerModelPickerTab(event.shiftKey ? -1 : 1);
    } else {
      handleComposerModelPickerKeydown(event, this.element);
    }
  }

  private readMenuData(): MenuData {
    return getComposerModelMenuData(modelSelect(), this.hub.isUseQuorvexCreditsEnabled());
  }

  private renderComposerModelPickerList(data: MenuData): void {
    replaceChanged(this.listSlot, [this.createPanel(data)]);
  }

  private createPanel(data: MenuData): HTMLElement {
    const tab = this.activeComposerModelMenuProvider;
    // Trimmed and lowered here once, as the lists compare the query with lowered words. A query of
    // spaces alone counts as empty.
    const query = this.search.value.trim().toLowerCase();
    if (tab === null) return createComposerModelPickerSetupPanel(data);
    if (tab === STARRED_TAB) return createComposerStarredSubmenu(this.hub, data, query);
    return createComposerDropdownSubmenu(this.hub, tab, data.providerOptions[tab], query);
  }

  /** A focus that went with a redrawn row would close the picker. */
  private focusSuccessorOf(gone: Element): void {
    // Works on a detached element too, since closest climbs the removed row's own subtree.
    const model = gone.closest<HTMLElement>('.composer-model-row')?.dataset.value;
    // Looks for a row of the same model in the new list. If one of two presets of a model was
    // unstarred, the focus lands on the first one left; if none is left, the search field takes
    // it.
    const row = [...this.listSlot.querySelectorAll<HTMLElement>('.composer-model-row')].find(
      ({ dataset }) => dataset.value === model,
    );
    const wasStar = gone.matches('.composer-model-star');
    // Someone who pressed a star stays on a star, so a second press of the key undoes the first.
    const successor = wasStar ? row?.querySelector<HTMLElement>('.composer-model-star') : row;
    (successor ?? this.search).focus({ preventScroll: true });
  }

  private setActiveComposerModelMenuProvider(tab: PickerTab | undefined): void {
    if (!tab) return;
    this.activeComposerModelMenuProvider = tab;
    // Moving the focus before the render means that it does not sit on a row about to be replaced,
    // which would send it to a successor row.
    this.focusSearch();
    // The render has to come before the announcement, because countModels counts the rows that are
    // on the page.
    this.renderComposerModelPicker();
    // The keyboard stays in the search field.
    speak(`${getComposerModelProviderLabel(tab)}: ${counted(this.countModels(), 'model', 'models')}`);
  }

  private countModels(): number {
    return this.listSlot.querySelectorAll('.composer-model-row').length;
  }

  private filter(): void {
    const before = this.countModels();
    this.renderComposerModelPickerList(this.readMenuData());
    // Speaks only when the list goes from some rows to none, so typing on after "No matches" does
    // not repeat it. The text read out is the empty line itself.
    if (before > 0 && this.countModels() === 0) speak(this.listSlot.textContent);
  }

  private cycleComposerModelPickerTab(direction: 1 | -1): void {
    const tabs = getComposerModelPickerOpenTabs(this.readMenuData());
    // With the setup panel open there is no current tab, so a step forward takes the first open
    // tab and a step back the last; with no open tabs nothing happens.
    this.setActiveComposerModelMenuProvider(stepFrom(tabs, this.activeComposerModelMenuProvider, direction));
  }

  /** Stars and tabs; a click on a row goes on to the dropdown, which picks it. */
  private onClick(event: MouseEvent): void {
    const star = closestToTarget(event, '.composer-model-star');
    const wantedTab = closestToTarget(event, '.composer-dropdown-provider')?.dataset.provider;
    if (star) {
      // A star sits inside a model's row, so without this the click would go on to the dropdown
      // and pick the model as well.
      event.stopPropagation();
      // A missing presetEffort toggles the model as a whole, while an empty string means just the
      // preset that has no effort. The two must not be merged into one default.
      toggleComposerModelStar(this.hub, star.dataset.model ?? '', star.dataset.presetEffort);
      this.renderComposerModelPicker();
    } else if (wantedTab) {
      const tabs = getComposerModelPickerOpenTabs(this.readMenuData());
      // The name from the markup is accepted only if it is among the open tabs; otherwise
      // undefined is passed and nothing changes.
      this.setActiveComposerModelMenuProvider(tabs.find((tab) => tab === wantedTab));
    }
  }
}
