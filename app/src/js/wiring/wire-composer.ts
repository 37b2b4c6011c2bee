import { initComposerExtras } from '../composer/composer-extras.ts';
import { initComposerTooltips } from '../composer/composer-tooltip.ts';
import { ADD_MORE_MODELS, currentModel } from '../composer/model-options.ts';
import type { ElementId } from '../core/element-ids.ts';
import type { Hub } from '../core/hub.ts';
import { byId, findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { findTopModal } from '../ui/modals.ts';
import { onClicks } from './bind.ts';

export function wireComposer(hub: Hub): void {
  wireInput(hub);
  onClicks({
    'btn-send': (event) => {
      // If the focus stayed on the button, the first blank of the next prompt would stop the turn.
      byId('input-message').focus();
      // The first click has made another button of it: however slow, the second one of a double click means nothing.
      if (event.detail > 1) return;
      hub.createRipple(event, byId('btn-send'));
      hub.messageSender.send(true);
    },
    'btn-add-image': () => hub.openComposerFilePicker(),
  });
  findById('input-image-file')?.addEventListener('change', (event) => hub.handleComposerFileSelection(event));
  hub.initComposerDropdowns();
  initComposerExtras(hub);
  initComposerTooltips();
  wireSelects(hub);
  wireToggles(hub);
}

function wireInput(hub: Hub): void {
  const input = byId('input-message', HTMLTextAreaElement);
  input.addEventListener('input', () => {
    hub.stashPromptDraft(hub.activeChat?.id, input.value);
    hub.slashCommandManager.updateForInput(input.value);
    hub.messageSender.updateButton();
  });
  input.addEventListener('keydown', (event) => onComposerKey(hub, event));
  input.addEventListener('paste', (event) => hub.handleComposerPaste(event));
  input.addEventListener('focus', () => hub.maybePrewarmActiveCodexSession());

  // A page that goes away doesn't wait for the drafts' own timer.
  const saveDrafts = () => {
    if (hub.promptStashDirtyFlag) hub.savePromptStash();
  };
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') saveDrafts();
  });
  window.addEventListener('pagehide', saveDrafts);
  window.addEventListener('beforeunload', saveDrafts);
}

function onComposerKey(hub: Hub, event: KeyboardEvent): void {
  if (isComposing(event) || hub.slashCommandManager.handleKeyDown(event)) return;
  if (event.key === 'Enter' && !event.shiftKey) {
    event.preventDefault();
    // The key that closed a dialog or a menu may still be down when the keyboard comes back here.
    if (!event.repeat) hub.messageSender.send({ mode: event.altKey || event.metaKey ? 'queue' : 'steer' });
  }
  if (event.key === 'Escape' && !event.repeat && canStop(hub)) {
    event.preventDefault();
    hub.messageSender.stopInference();
  }
}

function canStop(hub: Hub): boolean {
  const chatId = hub.activeChat?.id;
  // The key is meant for a dialog that has come up while the user was writing.
  if (!chatId || findTopModal()) return false;
  return hub.isChatProcessing(chatId) || hub.messageHandler.hasPendingClaudeMissingSessionRetry(chatId);
}

/** The pickers set these selects; a choice takes effect here. */
function wireSelects(hub: Hub): void {
  function onChoice(id: ElementId, choose: (select: HTMLSelectElement) => void): void {
    const select = findById(id, HTMLSelectElement);
    select?.addEventListener('change', () => choose(select));
  }

  onChoice('model-select', (select) => chooseModel(hub, select));
  onChoice('reasoning-level-select', (select) => {
    const model = currentModel(hub);
    hub.setReasoningLevelForModel(model, select.value);
    select.value = hub.getReasoningLevelForModel(model);
    hub.syncComposerFooterControls();
  });
  onChoice('quorvex-credit-priority-select', (select) => hub.setQuorvexCreditsRoutePriority(select.value));
}

function chooseModel(hub: Hub, select: HTMLSelectElement): void {
  const wanted = select.value;
  if (!wanted) return;
  if (wanted === ADD_MORE_MODELS) {
    select.value = hub.selectedModel ?? '';
    hub.syncComposerFooterControls();
    hub.returnToLoginScreen();
    return;
  }
  const provider = hub.getProviderForModel(wanted) ?? hub.normalizeModelProvider(hub.modelProvider);
  hub.pickModel(provider, hub.coerceModelForProvider(provider, wanted));
}

function wireToggles(hub: Hub): void {
  /** The click ends at the control: the menus around it would take it for their own. */
  function onToggle(id: ElementId, toggle: () => void): void {
    findById(id)?.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      toggle();
    });
  }

  onToggle('composer-fast-mode-control', () => {
    const model = currentModel(hub);
    if (hub.supportsFastModeForModel(model)) hub.setCodexFastMode(!hub.shouldUseFastModeForModel(model));
  });
  onToggle('composer-credits-fast-control', () => {
    const model = currentModel(hub);
    if (!hub.supportsQuorvexCreditsFastModeForModel(model)) return;
    hub.setQuorvexCreditsFastMode(!hub.shouldUseQuorvexCreditsFastModeForModel(model));
  });
  onToggle('composer-auto-playtest-control', () => hub.toggleAutoPlaytest());

  // The control's cost popover hides when it loses the focus.
  const creditsFastMode = findById('composer-credits-fast-control');
  creditsFastMode?.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') creditsFastMode.blur();
  });
}
