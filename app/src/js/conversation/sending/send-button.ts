/** The composer's one button: it sends, and stops the turn that runs. */
import { findById } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';

/**
 * This class is the button's only record of its mode: isStopButton reads it back.
 */
const STOP_MODE = 'stop-mode';

export interface SendButtonState {
  hasText: boolean;
  hasImages: boolean;
  /** A turn of the visible chat runs, or is about to. */
  busy: boolean;
  stopping: boolean;
}

export function isStopButton(): boolean {
  return findById('btn-send')?.classList.contains(STOP_MODE) ?? false;
}

export function getSendButtonIcon(mode: 'send' | 'stop'): SVGSVGElement {
  return mode === 'stop' ? icon('square', { solid: true, size: 12 }) : icon('arrow-up');
}

export function drawSendButton({ hasText, hasImages, busy, stopping }: SendButtonState): void {
  const shell = document.querySelector('.composer-shell');
  shell?.classList.toggle('has-composer-content', hasText || hasImages);
  shell?.classList.toggle('has-composer-images', hasImages);

  const button = findById('btn-send', HTMLButtonElement);
  if (!button) return;
  // The icon is replaced only when the mode changes, so redrawing in the same mode leaves the
  // present one in place.
  if (busy !== button.classList.contains(STOP_MODE)) {
    button.classList.toggle(STOP_MODE, busy);
    button.replaceChildren(getSendButtonIcon(busy ? 'stop' : 'send'));
  }
  // While busy, the composer's content doesn't matter: the button stays enabled until a stop is
  // pending. When idle, one image without text is enough to enable it.
  button.disabled = busy ? stopping : !hasText && !hasImages;
  button.title = busy ? (stopping ? 'Stopping generation...' : 'Stop generation (Esc)') : 'Send message';
  button.ariaLabel = button.title;
}
