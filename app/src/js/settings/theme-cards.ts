import type { DiffTheme } from '../core/records.ts';
import { byId, el, fromMarkup } from '../ui/dom.ts';
import { icon } from '../ui/icons.ts';
import { highlightLua } from '../ui/lua-highlighter.ts';

const CAPTIONS: Readonly<Record<DiffTheme, string>> = { studio: 'Roblox Studio', quorvex: 'Quorvex' };

/** No line is longer than a card is wide in the smallest window. */
const SAMPLE = `local function pay(hit)
\tCoins:Add(hit, 5)
\tprint("Paid") -- once
end`;

/** A card for each look of script diffs, showing itself. */
export class ThemeCards {
  private readonly cards: HTMLButtonElement[];

  constructor(onChoice: (theme: string) => void) {
    this.cards = Object.entries(CAPTIONS).map(([theme, caption]) =>
      el(
        'button',
        {
          class: 'theme-card',
          type: 'button',
          attrs: { role: 'radio' },
          dataset: { diffTheme: theme },
          on: {
            click: () => {
              this.select(theme);
              onChoice(theme);
            },
          },
        },
        el('pre', { attrs: { 'aria-hidden': true } }, fromMarkup(highlightLua(SAMPLE))),
        el('span', { class: 'cap' }, caption, icon('check')),
      ),
    );
    byId('diff-theme-cards').replaceChildren(...this.cards);
  }

  select(theme: string): void {
    for (const card of this.cards) {
      const isSelected = card.dataset.diffTheme === theme;
      card.classList.toggle('is-selected', isSelected);
      card.setAttribute('aria-checked', String(isSelected));
    }
  }
}
