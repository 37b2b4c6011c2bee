/** Failures that are tried again by themselves take one line, not a card. */
import type { RouteFailureLine } from '../../core/contracts/conversation.ts';
import type { ErrorCardOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { NOTE_LINK_ALLOWED_HREFS, normalizeNoteLink } from '../../models/status-pages.ts';
import { el } from '../../ui/dom.ts';
import { asRetryButton, isRetired } from './retry-button.ts';

export const DEGENERATION_RETRY_TEXT =
  'The model got stuck repeating itself, so Quorvex stopped this turn. Try rephrasing, start a new chat, or switch to GPT-6.1 Sol.';

const RESTING_STATUS_TEXT = 'Standard hit a snag with this request.';
const BUTTON_LABEL = 'Retry now';

function createRetryButton(name: string, retry: () => void): HTMLButtonElement {
  return asRetryButton(el('button', { class: name, type: 'button', on: { click: retry } }, BUTTON_LABEL));
}

export function createDegenerationRecoveryElement(hub: Hub, error: string): HTMLElement {
  return el(
    'div',
    { class: 'message assistant route-failure-note' },
    el(
      'div',
      {},
      el('span', { class: 'route-failure-text' }, error.trim() || DEGENERATION_RETRY_TEXT),
      ' ',
      createRetryButton('retry-degeneration-btn', () => hub.retryDegenerationRecovery()),
    ),
  );
}

/** Only a failure that is `live`, not one drawn from a stored timeline, starts a countdown. */
export function createRouteFailureElement(
  hub: Hub,
  { noteLink }: ErrorCardOptions,
  live: boolean,
): HTMLElement {
  const text = el('span', { class: 'route-failure-text' });
  const button = createRetryButton('retry-route-economy-btn', () => hub.routeRetryAutopilot.fire());
  const counter = el('span', { class: 'route-retry-attempts' });
  const line: RouteFailureLine = {
    show(state) {
      const attempt = state?.attempt ?? 1;
      text.textContent = state?.text ?? RESTING_STATUS_TEXT;
      button.disabled = isRetired(button) || (state?.isRetrying ?? false);
      counter.textContent = attempt > 1 ? `attempt ${attempt}` : '';
      counter.classList.toggle('hidden', attempt === 1);
    },
  };
  line.show(null);
  hub.routeRetryAutopilot.registerNote(line, { live });

  const link = normalizeNoteLink(noteLink);
  return el(
    'div',
    { class: 'message assistant route-failure-note' },
    el('div', {}, text, ' ', button, ' ', counter),
    link &&
      el(
        'div',
        { class: 'route-failure-outage' },
        `If this keeps happening, ${NOTE_LINK_ALLOWED_HREFS.get(link.href)} may be having an outage: check `,
        el('a', { href: link.href }, link.label),
      ),
  );
}
