/** The page's dropdowns: each a trigger and a menu, drawn over a native select that nobody sees. */

export interface DropdownConfig {
  controlId: string;
  triggerId: string;
  menuId: string;
  selectId: string;
  type: 'model' | 'reasoning' | 'credit-priority' | 'settings';
  groupLabel?: string;
}

export interface Dropdown {
  config: DropdownConfig;
  control: HTMLElement;
  trigger: HTMLButtonElement;
  menu: HTMLElement;
  select: HTMLSelectElement;
}

export const MODEL_CONTROL = 'composer-model-control';

function idsOf(name: string, selectId = `${name}-select`) {
  return { controlId: `${name}-control`, triggerId: `${name}-trigger`, menuId: `${name}-menu`, selectId };
}

export const composerDropdownConfigs: readonly DropdownConfig[] = [
  { ...idsOf('composer-model', 'model-select'), type: 'model' },
  { ...idsOf('composer-reasoning', 'reasoning-level-select'), type: 'reasoning', groupLabel: 'Reasoning' },
  {
    ...idsOf('composer-credit-priority', 'quorvex-credit-priority-select'),
    type: 'credit-priority',
    groupLabel: 'Route',
  },
  { ...idsOf('codex-playtest-subagent'), type: 'settings' },
  { ...idsOf('render-style-preset'), type: 'settings' },
  { ...idsOf('render-style-lighting'), type: 'settings' },
];

/** Null when the page lacks one of its elements. */
export function getComposerDropdownElements(controlId: string): Dropdown | null {
  const config = composerDropdownConfigs.find((candidate) => candidate.controlId === controlId);
  if (!config) return null;
  const [control, trigger, menu, select] = [controlId, config.triggerId, config.menuId, config.selectId].map(
    (id) => document.getElementById(id),
  );
  const isWhole =
    control && menu && trigger instanceof HTMLButtonElement && select instanceof HTMLSelectElement;
  return isWhole ? { config, control, trigger, menu, select } : null;
}

export function allDropdowns(): Dropdown[] {
  return composerDropdownConfigs.flatMap(({ controlId }) => getComposerDropdownElements(controlId) ?? []);
}

export const isOpen = ({ control }: Dropdown): boolean => control.classList.contains('is-open');

export function setOpen({ control, trigger, menu }: Dropdown, open: boolean): void {
  control.classList.toggle('is-open', open);
  trigger.setAttribute('aria-expanded', String(open));
  menu.hidden = !open;
}

/** Without the options that are there only so that the select can hold their value. */
export function listedOptions(select: HTMLSelectElement): HTMLOptionElement[] {
  return [...select.options].filter(({ dataset }) => dataset.actionsHiddenCompatibility !== 'true');
}

/** The select's owner applies the value before this returns. */
export function chooseValue(select: HTMLSelectElement, value: string): void {
  select.value = value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Nobody else acts on the event. */
export function claim(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
