/** Tells dialogs, the host's own ones too, whether the user is writing. */
import { shellBridge } from '../core/platform.ts';
import { TypingPause } from '../core/typing-pause.ts';
import { findById } from './dom.ts';

const TEXT_FIELDS = 'textarea, input:not([type="checkbox"], [type="radio"], [type="range"])';
const TELL_HOST_EVERY_MS = 1000;

export const typing = new TypingPause();
let hostToldAt = Number.NEGATIVE_INFINITY;

export const isTextField = (target: EventTarget | null) =>
  target instanceof Element && target.matches(TEXT_FIELDS);

function isTextKey({ target, key, shiftKey, isComposing }: KeyboardEvent): boolean {
  if (!isTextField(target)) return false;
  return isComposing || (key === 'Enter' ? shiftKey : key !== 'Escape' && key !== 'Tab');
}

function onKey(event: KeyboardEvent): void {
  if (!isTextKey(event)) {
    typing.endWriting();
    // Whoever has sent a prompt may go on with the next one. A dialog that the key itself opens is there by then.
    if (event.key === 'Enter' && event.target === findById('input-message'))
      setTimeout(() => typing.noteKey());
    return;
  }
  noteText(event);
}

/** Dictation, symbol pickers and some input methods write without any key. */
function onInput(event: InputEvent): void {
  if (/^insert(Composition)?Text$/.test(event.inputType)) noteText(event);
}

function noteText({ timeStamp }: Event): void {
  typing.noteKey();
  if (timeStamp - hostToldAt < TELL_HOST_EVERY_MS) return;
  hostToldAt = timeStamp;
  void shellBridge()?.noteTyping?.();
}

export function watchTyping(): void {
  document.addEventListener('keydown', onKey, { capture: true });
  document.addEventListener('beforeinput', onInput, { capture: true });
  document.addEventListener('pointerdown', () => typing.endWriting(), { capture: true });
  document.addEventListener('paste', () => typing.notePaste(), { capture: true });
}
