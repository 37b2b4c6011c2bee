/**
 * The place where a pending review or question stands in for the composer. The prompt field is only hidden meanwhile and
 * keeps its text.
 */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { Chat, PlanQuestion, PlanReviewItem } from '../../core/records.ts';
import { byId, el, findById } from '../../ui/dom.ts';
import { renderPlanExecutionPrompt } from './plan-review.ts';
import { endPlanning, ensureChatPlanState, findPending, isPlanningUnderWay } from './plan-state.ts';
import { createWizardActions } from './question-wizard.ts';
import { buildWizardStateFromPendingItem, type WizardState } from './questions.ts';
import { renderComposerWizard } from './wizard-panel.ts';

const COMPOSER_PARTS = '.input-options-row, .input-row, .input-info, #slash-command-menu';
/**
 * Keeps neighbouring parts apart: without it `a` with `bc` and `ab` with `c` would join to the
 * same key.
 */
const UNIT_SEPARATOR = '\u001f';

interface Panel {
  /** A panel stays, with its focus and what is being typed in it, until this changes. */
  key: string;
  /** The record that its controls change. A chat that is read again has new ones. */
  subject: object;
  replacesChatbar: boolean;
  build(): HTMLElement;
}

/**
 * Going from question 0 to question 1 changes the key, so the panel is built anew. Chosen options
 * and typed text are left out of it on purpose of the rule above: they must not cost the panel its
 * focus.
 */
function getWizardComposerKey(
  state: WizardState,
  { header, question, multiSelect, options }: PlanQuestion,
): string {
  return [
    'wizard',
    state.sessionId,
    state.toolUseId,
    state.currentIndex,
    state.questions.length,
    header,
    question,
    multiSelect ? 'multi' : 'single',
    options.map(({ label, description }) => `${label}:${description}`).join('|'),
  ].join(UNIT_SEPARATOR);
}

/**
 * The text of the plan counts too, so a review whose text is changed in place is drawn again.
 */
function getPlanReviewComposerKey({ sessionId, id, status, planText }: PlanReviewItem): string {
  return ['review', sessionId, id, status, planText].join(UNIT_SEPARATOR);
}

function renderStatusPill(): HTMLElement {
  return el(
    'span',
    { class: 'badge brass plan-pill' },
    el('span', { class: 'plan-pill-dot' }),
    'IN PLAN MODE',
  );
}

/**
 * A pill that is already there is kept, so repeated calls don't swap the element.
 */
function syncPlanStatusPill(area: HTMLElement, visible: boolean): void {
  const slot = byId('plan-mode-pill-slot');
  if (!visible) slot.replaceChildren();
  else if (!slot.firstChild) slot.append(renderStatusPill());
  slot.classList.toggle('visible', visible);
  area.classList.toggle('plan-mode-active', visible);
}

/**
 * Works out from the active chat, at each `sync`, what stands in the composer's place: a review
 * first, then questions, else nothing. Between calls it keeps the wizard state of each chat, so a
 * switch of chats loses no answers, and the panel on show, so an unchanged one isn't rebuilt.
 */
export class ComposerDock {
  private readonly wizardStates: ChatMap<WizardState>;
  private shown: Panel | null = null;

  constructor(private readonly hub: Hub) {
    this.wizardStates = new ChatMap(hub);
  }

  sync(): void {
    const { hub } = this;
    const slot = findById('plan-mode-composer-slot');
    const area = slot?.closest<HTMLElement>('.input-area');
    if (!slot || !area) return;
    const active = hub.store.getActiveChat();
    // A chat without a timeline or with a storage error counts as no chat: the pill and the panel
    // go, and nothing is saved to it.
    const chat = active?.timeline && !active._storageError ? active : null;
    const isUnderWay = chat !== null && isPlanningUnderWay(chat, hub.isChatProcessing(chat.id));
    // Planning that is still marked active but no longer under way is ended here, so a mere sync
    // can change and save the chat.
    if (chat && ensureChatPlanState(chat).active && !isUnderWay) {
      endPlanning(chat);
      hub.saveChat(chat);
    }
    syncPlanStatusPill(area, isUnderWay);
    this.renderStableComposerPanel(
      area,
      slot,
      chat && (this.findReviewPanel(chat) ?? this.findWizardPanel(chat)),
    );
  }

  private findReviewPanel(chat: Chat): Panel | null {
    // Just the last pending review is looked at. Once its changes are proposed in the chat, the
    // result is null and the questions get their turn.
    const item = findPending(chat, 'plan_review').at(-1);
    // No choice would close a review that names another chat or none, and the composer would never return.
    if (!item || item.proposeInChat || item.sessionId !== chat.id) return null;
    return {
      key: getPlanReviewComposerKey(item),
      subject: item,
      replacesChatbar: true,
      build: () => renderPlanExecutionPrompt(this.hub, item),
    };
  }

  private findWizardPanel(chat: Chat): Panel | null {
    const state = this.syncWizardState(chat);
    // An empty list, or an index past its end, gives no question, and the composer stays.
    const question = state?.questions[state.currentIndex];
    if (!state || !question) return null;
    return {
      key: getWizardComposerKey(state, question),
      subject: state,
      replacesChatbar: false,
      build: () => renderComposerWizard(state, question, createWizardActions(this.hub, state, question)),
    };
  }

  private syncWizardState(chat: Chat): WizardState | null {
    const item = findPending(chat, 'ask_question').at(-1);
    if (!item) {
      this.wizardStates.delete(chat.id);
      return null;
    }
    const known = this.wizardStates.get(chat.id);
    // The same item and call keep their state, and with it the answers so far. `toolUseId` goes
    // through `readText` because a stored item may lack it.
    if (known && known.itemId === item.id && known.toolUseId === readText(item.toolUseId)) return known;
    const state = buildWizardStateFromPendingItem(chat, item);
    this.wizardStates.set(chat.id, state);
    return state;
  }

  private renderStableComposerPanel(area: HTMLElement, slot: HTMLElement, panel: Panel | null): void {
    // With no panel before and none now, both sides are undefined and nothing is touched, so the
    // focus stays where it is.
    if (panel?.key === this.shown?.key && panel?.subject === this.shown?.subject) return;
    this.shown = panel;
    const focused = document.activeElement;
    // Has to be read before the slot is emptied, as removing the focused element loses its focus.
    // Focus elsewhere on the page, such as in a search field, isn't taken away.
    const takesKeyboard = area.contains(focused) || focused === document.body;
    const element = panel?.build();
    slot.replaceChildren(...(element ? [element] : []));
    slot.classList.toggle('visible', panel !== null);
    slot.classList.toggle('replace-chatbar', panel?.replacesChatbar ?? false);
    for (const part of area.querySelectorAll(COMPOSER_PARTS)) {
      part.classList.toggle('hidden-by-plan-mode', panel !== null);
    }
    const input = byId('input-message', HTMLTextAreaElement);
    // The panel, not one of its buttons: a key that was meant for the prompt must decide nothing.
    if (takesKeyboard) (element ?? input).focus({ preventScroll: true });
  }
}
