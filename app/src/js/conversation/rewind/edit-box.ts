/** The field that stands in place of a message while it is edited. It is made once and outlives the list's redraws. */
import { messageList } from '../../timeline/list/message-list.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { isComposing } from '../../ui/keys.ts';
import { findTopModal } from '../../ui/modals.ts';

/** An Enter this soon after the key that opened the edit is that key pressed twice. */
const DOUBLE_PRESS_MS = 500;

export interface EditBoxOptions {
  messageIndex: number;
  original: string;
  /** The original, or what the user had made of it before the last end of the application. */
  text: string;
  /** Says beside the buttons what is at stake. */
  note: string;
  change(text: string): void;
  save(text: string): void;
  cancel(): void;
}

export class EditBox {
  private readonly textarea: HTMLTextAreaElement;
  private readonly actions: HTMLElement;
  private readonly container: HTMLElement;
  private openedAt = 0;
  /** The field's, as it was when the user last typed. */
  private height = 0;

  constructor(private readonly options: EditBoxOptions) {
    this.textarea = el('textarea', {
      class: 'message-edit-textarea grows-with-text',
      rows: 1,
      dir: 'auto',
      value: options.text,
      attrs: { 'aria-label': 'Edit message', 'aria-description': options.note },
      on: { input: () => this.onInput(), keydown: (event) => this.onKey(event) },
    });
    const button = (label: string, className: string, click: () => void) =>
      el('button', { class: `btn ${className}`, type: 'button', on: { click } }, label);
    this.actions = el(
      'div',
      { class: 'message-edit-actions' },
      el('span', { class: 'hint' }, options.note),
      el('span', { class: 'spin', attrs: { 'aria-hidden': true } }),
      button('Cancel', 'btn-edit-cancel', options.cancel),
      button('Save', 'primary btn-edit-save', () => options.save(this.textarea.value)),
    );
    this.container = el('div', { class: 'message-edit-container' }, this.textarea, this.actions);
  }

  /** What the user has made of the message; empty while it is as it was. */
  get changedText(): string {
    const text = this.textarea.value.trim();
    return text === this.options.original.trim() ? '' : text;
  }

  /** Takes the place of its message in a list that has just been drawn. `focused` had the keyboard before. */
  mount(focused: Element | null): void {
    const message = messageList()?.querySelector(`.user[data-message-index="${this.options.messageIndex}"]`);
    if (!message) return;
    message.classList.add('editing');
    message.querySelector('.message-wrapper')?.append(this.container);
    if (focused instanceof HTMLElement && this.container.contains(focused)) {
      focused.focus({ preventScroll: true });
    }
  }

  focus(): void {
    const { textarea } = this;
    this.openedAt = Date.now();
    this.height = textarea.offsetHeight;
    textarea.focus({ preventScroll: true });
    textarea.setSelectionRange(textarea.value.length, textarea.value.length);
    scrollChatMessagesToEnd({ force: true });
  }

  /** Locks the box while scripts are written: until then there is nothing to decide. */
  setBusy(isBusy: boolean): void {
    this.container.setAttribute('aria-busy', String(isBusy));
    this.textarea.readOnly = isBusy;
    for (const button of this.actions.querySelectorAll('button')) button.disabled = isBusy;
  }

  private onInput(): void {
    const { value, offsetHeight } = this.textarea;
    // The edited message is the chat's last, and would grow in under the composer.
    if (offsetHeight > this.height) scrollChatMessagesToEnd({ force: true });
    this.height = offsetHeight;
    this.options.change(value);
  }

  private onKey(event: KeyboardEvent): void {
    const saves = event.key === 'Enter' && !event.shiftKey;
    if (isComposing(event) || (!saves && event.key !== 'Escape')) return;
    // The key is meant for a dialog that has come up while the user was writing.
    if (!saves && findTopModal()) return;
    event.preventDefault();
    // The key that opened the edit may still be down.
    if (event.repeat) return;
    const { value } = this.textarea;
    const isDoublePress = value === this.options.text && Date.now() - this.openedAt < DOUBLE_PRESS_MS;
    if (!saves) this.options.cancel();
    else if (!isDoublePress) this.options.save(value);
  }
}
