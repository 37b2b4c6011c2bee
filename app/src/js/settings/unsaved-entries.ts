import { byId } from '../ui/dom.ts';
import { checkboxOf, switchesThatActAt } from './switches.ts';

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
type Entry = string | boolean;

const saveControls = (): Control[] => [
  byId('input-api-key', HTMLInputElement),
  byId('input-custom-prompt', HTMLTextAreaElement),
  byId('codex-playtest-subagent-select', HTMLSelectElement),
  ...switchesThatActAt('save').map(checkboxOf),
];

const entryOf = (control: Control): Entry =>
  control instanceof HTMLInputElement && control.type === 'checkbox' ? control.checked : control.value;

function enter(control: Control, entry: Entry): void {
  // A change of route may have taken the option away meanwhile.
  if (control instanceof HTMLSelectElement && ![...control.options].some(({ value }) => value === entry))
    return;
  Object.assign(control, typeof entry === 'boolean' ? { checked: entry } : { value: entry });
  // The key's check and the dropdown's caption follow these.
  control.dispatchEvent(new Event(control instanceof HTMLSelectElement ? 'change' : 'input'));
}

/** What the user changed in the controls that wait for Save, across a look at a chat. */
export class UnsavedEntries {
  private loaded = new Map<Control, Entry>();
  private kept: (readonly [Control, Entry])[] = [];

  keep(): void {
    this.kept = saveControls()
      .map((control) => [control, entryOf(control)] as const)
      .filter(([control, entry]) => entry !== this.loaded.get(control));
  }

  /** Called once the controls show the stored values. */
  restore(): void {
    this.loaded = new Map(saveControls().map((control) => [control, entryOf(control)]));
    for (const [control, entry] of this.kept.splice(0)) enter(control, entry);
  }
}
