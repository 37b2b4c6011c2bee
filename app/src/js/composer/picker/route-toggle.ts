/** The picker's top row: who pays for the models. */
import { closestToTarget, el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { isComposing } from '../../ui/keys.ts';
import { claim } from './dropdown-table.ts';

/**
 * The mode strings end up in data-ai-mode and are compared with the ones in showRoute, so both
 * places must change together. The order puts credits left and the subscription right, which is
 * what the arrow keys rely on.
 */
const ROUTES = [
  { mode: 'credits', glyph: 'coins', label: 'Quorvex Credits', tip: 'Pay with your Quorvex Credits balance' },
  {
    mode: 'subscription',
    glyph: 'key-round',
    label: 'My subscription',
    tip: 'Use your own ChatGPT or Claude subscription',
  },
] as const;

/** `choose` hears of every choice, also of the route in use. */
export function createComposerSubscriptionToggle(choose: (ownSubscription: boolean) => void): HTMLElement {
  function onClick(event: MouseEvent): void {
    claim(event);
    // The listener is on the whole group, so a click may miss both options; then there is no mode
    // and nothing is chosen.
    const mode = closestToTarget(event, '[data-ai-mode]')?.dataset.aiMode;
    if (mode) choose(mode === 'subscription');
  }

  function onKey(event: KeyboardEvent): void {
    const flips = event.key === 'Enter' || event.key === ' ';
    // Keys that belong to an input method's composition are left alone, as are all others that do
    // not switch the route.
    if (isComposing(event) || !(flips || event.key === 'ArrowLeft' || event.key === 'ArrowRight')) return;
    claim(event);
    // Enter and Space flip: with credits active the result is true, the subscription; otherwise it
    // is false, which also sends an unknown route to credits. The arrows name a side instead, so
    // Right asks for the subscription even if it is already active.
    choose(flips ? group.dataset.active === 'credits' : event.key === 'ArrowRight');
  }

  const group = el(
    'div',
    {
      class: 'segmented composer-dropdown-byo-toggle composer-segmented',
      attrs: { role: 'radiogroup', 'aria-label': 'How Quorvex pays for models' },
      on: { click: onClick, keydown: onKey },
    },
    el('span', { class: 'composer-segmented-thumb', attrs: { 'aria-hidden': true } }),
    ROUTES.map(({ mode, glyph, label, tip }) =>
      el(
        'button',
        {
          class: 'composer-segmented-option',
          type: 'button',
          tabIndex: -1,
          dataset: { aiMode: mode, composerTip: tip },
          attrs: { role: 'radio' },
        },
        icon(glyph, { size: 14 }),
        label,
      ),
    ),
  );
  return group;
}

/** In place, so that the thumb slides over. Null for a route that nobody knows yet. */
export function showRoute(toggle: HTMLElement, managed: boolean | null): void {
  // The empty string matches neither mode, so for an unknown route both options become unchecked.
  // The picker's Page Up and Page Down look for the checked option and then pass this row by.
  const active = managed === null ? '' : managed ? 'credits' : 'subscription';
  // The key handler reads this value back to know which way to flip, so it is state and not just a
  // hook for styles.
  toggle.dataset.active = active;
  for (const option of toggle.querySelectorAll<HTMLElement>('[data-ai-mode]')) {
    option.setAttribute('aria-checked', String(option.dataset.aiMode === active));
  }
}
