import { byId, closestToTarget } from '../../ui/dom.ts';

/**
 * An open chat has the keyboard in its composer. When it is there already, a press on a row or tab needn't take it away for
 * as long as the press lasts: each way costs more than drawing the tabs.
 */
export function keepComposerKeyboard(event: MouseEvent): void {
  const opensChat = closestToTarget(event, '.chat-item, .tab') && !closestToTarget(event, 'button, input');
  if (opensChat && event.button === 0 && document.activeElement === byId('input-message')) {
    event.preventDefault();
  }
}
