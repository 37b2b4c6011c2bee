import { shellBridge } from '../core/platform.ts';
import { findById } from '../ui/dom.ts';
import { isShown } from '../ui/screens.ts';

/** A user who comes back to the window can type at once, unless the keyboard serves something else. */
function focusComposer(): void {
  if (document.activeElement?.matches('input, textarea, select')) return;
  if (document.querySelector('.modal:not(.hidden)') || !isShown('chat-view')) return;
  findById('input-message')?.focus();
}

export function wireWindow(): void {
  const bridge = shellBridge();
  if (bridge?.onWindowFocus) bridge.onWindowFocus(focusComposer);
  else window.addEventListener('focus', focusComposer);
}
