/** The strip of tabs above the picker's search field. The Tab key moves between them, so none takes the focus. */
import type { Hub } from '../../core/hub.ts';
import type { ProviderId } from '../../core/records.ts';
import { type Child, el, fromMarkup } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { getQuorvexCreditsProviderCostMetaHtml } from './cost-marks.ts';
import { createProviderIcon } from './dropdown-item.ts';
import { getComposerModelProviderLabel, type PickerTab, STARRED_TAB } from './menu-data.ts';

/**
 * The data-provider set here is what the picker's click handler reads to find the wanted tab, so
 * it must hold the tab's own value. The label serves as tip and as accessible name, since the
 * content may be an icon alone.
 */
function createTab(tab: PickerTab, openTab: PickerTab | null, ...content: Child[]): HTMLButtonElement {
  const label = getComposerModelProviderLabel(tab);
  const button = el(
    'button',
    {
      class: 'composer-dropdown-entry composer-dropdown-provider composer-model-picker-tab',
      type: 'button',
      tabIndex: -1,
      dataset: { provider: tab, composerTip: label },
      attrs: { role: 'tab', 'aria-label': label, 'aria-selected': tab === openTab },
    },
    content,
  );
  // The class repeats aria-selected, and both come from the same comparison, so look and
  // announcement agree.
  button.classList.toggle('is-active', tab === openTab);
  return button;
}

export function createComposerStarredTabButton(openTab: PickerTab | null): HTMLElement {
  const button = createTab(STARRED_TAB, openTab, icon('star', { solid: true }));
  button.classList.add('composer-model-picker-tab-starred');
  return button;
}

export function createComposerDropdownProviderButton(
  hub: Hub,
  provider: ProviderId,
  openTab: PickerTab | null,
): HTMLElement {
  // An empty string means that there is no cost to show: it then adds no markup, and the class
  // below stays off.
  const cost = getQuorvexCreditsProviderCostMetaHtml(hub, provider);
  const button = createTab(provider, openTab, createProviderIcon(provider), cost && fromMarkup(cost));
  button.classList.toggle('has-provider-cost', cost !== '');
  return button;
}

/**
 * Carries data-value instead of data-provider and lacks the class composer-dropdown-provider, so
 * the picker's own click handler does not take it for a tab and lets the click pass on. Page Up
 * and Page Down reach it despite the tabIndex of -1, as they move the focus by script.
 */
export function createComposerDropdownProviderAction({ value, label }: { value: string; label: string }) {
  return el(
    'button',
    {
      class: 'composer-dropdown-entry composer-dropdown-provider-action composer-model-picker-tab',
      type: 'button',
      tabIndex: -1,
      dataset: { value, composerTip: label },
      attrs: { 'aria-label': label },
    },
    icon('plus'),
  );
}
