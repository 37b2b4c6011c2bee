/** The overlay of a chat that holds nothing yet. */
import { findById } from '../../ui/dom.ts';

/** The welcome fades for this long in the style sheet. */
const FADE_MS = 400;

export function updateChatWelcome(show: boolean): void {
  const welcome = findById('chat-welcome');
  if (show) welcome?.classList.remove('hidden', 'fade-out');
  // A welcome that is fading out is hidden when the fade ends.
  else if (!welcome?.classList.contains('fade-out')) welcome?.classList.add('hidden');
}

/** The chat's first content has arrived. */
export function fadeOutChatWelcome(): void {
  const welcome = findById('chat-welcome');
  if (!welcome || welcome.classList.contains('hidden') || welcome.classList.contains('fade-out')) return;
  welcome.classList.add('fade-out');
  setTimeout(() => {
    // An empty chat may have been opened meanwhile.
    if (welcome.classList.contains('fade-out')) welcome.classList.replace('fade-out', 'hidden');
  }, FADE_MS);
}
