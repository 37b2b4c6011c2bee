/** The composer's real markup, for tests that run in a page. Its icons stay undrawn. */
import composer from '../../markup/composer/composer.html?raw';
import extrasPanel from '../../markup/composer/extras-panel.html?raw';
import modelControl from '../../markup/composer/model-control.html?raw';
import { asSafeMarkup } from '../core/markup.ts';
import { el, fromMarkup } from '../ui/dom.ts';

export function mountComposer(): void {
  const markup = composer
    .replace('<!-- include composer/extras-panel.html -->', () => extrasPanel)
    .replace('<!-- include composer/model-control.html -->', () => modelControl)
    .replace(/<svg data-icon[^>]*>/g, '<svg class="i">');
  document.body.replaceChildren(el('div', { class: 'chat-main-column' }, fromMarkup(asSafeMarkup(markup))));
}
