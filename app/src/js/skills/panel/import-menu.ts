/** The menu under "Import". As a popover it is alone of its kind, and a click beside it closes it. */

import { el } from '../../ui/dom.ts';
import { type IconName, icon } from '../../ui/icons.ts';

const GAP_PX = 4;
const WIDTH_PX = 200;
const WINDOW_MARGIN_PX = 8;

export interface ImportMenuItem {
  icon: IconName;
  label: string;
  choose(): void;
}

function place(menu: HTMLElement, anchor: DOMRect): void {
  const below = anchor.bottom + GAP_PX;
  const fitsBelow = below + menu.offsetHeight + WINDOW_MARGIN_PX <= innerHeight;
  menu.style.top = `${fitsBelow ? below : anchor.top - GAP_PX - menu.offsetHeight}px`;
  menu.style.left = `${Math.max(anchor.right - WIDTH_PX, WINDOW_MARGIN_PX)}px`;
}

export function openImportMenu(anchor: HTMLButtonElement, items: readonly ImportMenuItem[]): void {
  const buttons = items.map((item) => {
    function click(): void {
      menu.hidePopover();
      item.choose();
    }
    return el(
      'button',
      { type: 'button', class: 'menu-item', attrs: { role: 'menuitem' }, on: { click } },
      icon(item.icon),
      item.label,
    );
  });

  function keydown(event: KeyboardEvent): void {
    const at = buttons.findIndex((item) => item.matches(':focus'));
    if (event.key === 'Escape' || event.key === 'Tab') menu.hidePopover();
    else if (event.key === 'ArrowDown') buttons.at((at + 1) % buttons.length)?.focus();
    else if (event.key === 'ArrowUp') buttons.at(at - 1)?.focus();
    else return;
    // Escape would close the settings as well.
    event.stopPropagation();
    event.preventDefault();
  }

  const menu = el(
    'div',
    {
      class: 'popover menu skill-import-menu',
      popover: 'auto',
      attrs: { role: 'menu', 'aria-label': 'Import' },
      on: { keydown, toggle: () => menu.matches(':popover-open') || menu.remove() },
    },
    buttons,
  );
  // With `autofocus` the popover gives the focus back when it closes.
  buttons[0]?.setAttribute('autofocus', '');
  (anchor.closest('.settings-panel') ?? document.body).append(menu);
  // As its opener the button doesn't count as beside it: the second press of a double click would close the menu.
  anchor.popoverTargetElement = menu;
  anchor.popoverTargetAction = 'show';
  menu.showPopover();
  place(menu, anchor.getBoundingClientRect());
}
