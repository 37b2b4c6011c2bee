/** The quiet row under a message: small buttons and the time. */
import { el, setText } from '../../ui/dom.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { formatMessageTimestamp, formatMessageTimestampLong, readStamp } from './times.ts';

/**
 * `satisfies` checks each value against `IconName` while `as const` keeps the literal keys, so a
 * button can ask only for a name listed here.
 */
export const MESSAGE_META_ICONS = {
  copy: 'copy',
  check: 'check',
  rewind: 'undo-2',
} as const satisfies Record<string, IconName>;

/** How long a Copy button tells what became of the copy. */
export const COPIED_FEEDBACK_MS = 1500;

export interface MetaButtonOptions {
  icon: keyof typeof MESSAGE_META_ICONS;
  label: string;
  class?: string;
  click: (button: HTMLButtonElement) => void;
}

export function createMetaButton({
  icon: name,
  label,
  class: extra,
  click,
}: MetaButtonOptions): HTMLButtonElement {
  // The label serves as both tooltip and accessible name, since the button holds nothing but an
  // icon.
  return el(
    'button',
    {
      class: ['message-meta-btn', extra].filter(Boolean).join(' '),
      type: 'button',
      title: label,
      attrs: { 'aria-label': label },
      on: {
        click(event) {
          // Keeps the click from also reaching handlers on the elements around the button.
          event.stopPropagation();
          // `currentTarget` is the button even when the click lands on the icon inside it.
          click(event.currentTarget);
        },
      },
    },
    icon(MESSAGE_META_ICONS[name], { size: 14 }),
  );
}

/** The text is taken at the click. */
export function createCopyButton(label: string, readText: () => string): HTMLButtonElement {
  // Each button keeps its own pending reset, so copying one message leaves another's feedback
  // alone.
  let feedback: number | undefined;
  function show(button: HTMLButtonElement, state: 'copied' | 'failed' | null, title: string): void {
    if (state) button.dataset.state = state;
    else delete button.dataset.state;
    // Only the tooltip changes; `aria-label` keeps the original label throughout.
    button.title = title;
    button.replaceChildren(icon(MESSAGE_META_ICONS[state === 'copied' ? 'check' : 'copy'], { size: 14 }));
  }
  async function copy(button: HTMLButtonElement): Promise<void> {
    // `readText` is called inside the `try`, so a failure to produce the text shows as a failed
    // copy too.
    try {
      await copyTextToClipboard(readText());
      show(button, 'copied', 'Copied');
    } catch (error) {
      console.warn('[message-meta] Copy failed:', error);
      show(button, 'failed', 'Copy failed');
    }
    // A second click restarts the wait: after clicks at 0 and 1000 ms the button resets at about
    // 2500 ms, not at 1500.
    clearTimeout(feedback);
    feedback = window.setTimeout(() => show(button, null, label), COPIED_FEEDBACK_MS);
  }
  return createMetaButton({
    icon: 'copy',
    label,
    class: 'message-meta-copy',
    click: (button) => void copy(button),
  });
}

/**
 * Rejects only when the selection fallback fails as well, which is what `createCopyButton` turns
 * into "Copy failed".
 */
export async function copyTextToClipboard(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // The clipboard refuses text while the window has no focus; a selection can be copied then.
    copySelection(text);
  }
}

function copySelection(text: string): void {
  const field = el('textarea', { class: 'copy-source', value: text, readOnly: true });
  // Noted before `select()` can move the focus, and restored before the throw below, so a failed
  // copy doesn't lose the user's place either.
  const focused = document.activeElement;
  // The field has to be in the document for its selection to be copied.
  document.body.append(field);
  field.select();
  const copied = document.execCommand('copy');
  field.remove();
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  if (!copied) throw new Error('Clipboard copy unavailable.');
}

/**
 * Null for a stamp that names no time. `datetime` keeps the exact moment, from which
 * `showTimeOfToday` words the text anew.
 */
export function createMetaTime(stamp: unknown): HTMLTimeElement | null {
  const text = formatMessageTimestamp(stamp);
  if (!text) return null;
  return el(
    'time',
    {
      class: 'message-meta-time',
      title: formatMessageTimestampLong(stamp),
      attrs: { datetime: readStamp(stamp)?.toISOString() },
    },
    text,
  );
}

/**
 * A message drawn at 15:04 and pointed at the next day changes from the bare time to "yesterday
 * at" that time.
 */
function showTimeOfToday({ target }: Event): void {
  const message = target instanceof Element ? target.closest('.message') : null;
  const time = message?.querySelector<HTMLTimeElement>('.message-meta-time');
  if (time) setText(time, formatMessageTimestamp(Date.parse(time.dateTime)));
}

let installed = false;

/** A message shows its time while it is under the pointer or has the keyboard. Its day may be over by then. */
export function installMetaTimes(): void {
  if (installed) return;
  installed = true;
  document.addEventListener('pointerover', showTimeOfToday);
  document.addEventListener('focusin', showTimeOfToday);
}
