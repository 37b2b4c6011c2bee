import { ADD_MORE_MODELS } from '../composer/model-options.ts';
import type { Hub } from '../core/hub.ts';
import { byId, findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { onClicks } from './bind.ts';

export function wireComposer(app: Hub): void {
  wireInput(app);
  onClicks({
    'btn-send': (event) => {
      app.createRipple(event, byId('btn-send'));
      // On the button, the first blank of the next prompt would stop the turn.
      byId('input-message').focus();
      app.messageSender.send(true);
    },
    'btn-add-image': () => app.openComposerFilePicker(),
  });
  findById('input-image-file')?.addEventListener('change', (event) => app.handleComposerFileSelection(event));
  app.initComposerDropdowns();
  wireSelects(app);
  wireToggles(app);
}

function wireInput(app: Hub): void {
  const input = byId('input-message', HTMLTextAreaElement);
  input.addEventListener('input', () => {
    app.stashPromptDraft(app.activeChat?.id, input.value);
    app.autoResizeTextarea(input);
    app.slashCommandManager.updateForInput(input.value);
    app.messageSender.updateButton();
  });
  window.addEventListener('resize', () => app.autoResizeTextarea(input));
  input.addEventListener('keydown', (event) => onComposerKey(app, event));
  input.addEventListener('paste', (event) => app.handleComposerPaste(event));
  input.addEventListener('focus', () => app.maybePrewarmActiveCodexSession());

  // A page that goes away doesn't wait for the drafts' own timer.
  const saveDrafts = () => {
    if (app.promptStashDirtyFlag) app.savePromptStash();
  };
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') saveDrafts();
  });
  window.addEventListener('pagehide', saveDrafts);
  window.addEventListener('beforeunload', saveDrafts);
}

function onComposerKey(app: Hub, event: KeyboardEvent): void {
  if (isComposing(event) || app.slashCommandManager.handleKeyDown(event)) return;
  if (event.key === 'Enter' && !event.shiftKey) {
    event.preventDefault();
    app.messageSender.send({ mode: event.altKey || event.metaKey ? 'queue' : 'steer' });
  }
  if (event.key === 'Escape' && canStop(app)) {
    event.preventDefault();
    app.messageSender.stopInference();
  }
}

function canStop(app: Hub): boolean {
  const chatId = app.activeChat?.id;
  if (!chatId) return false;
  return (
    app.messageSender.isActiveTurnInProgress(chatId, 'escape_stop') ||
    app.messageHandler.hasPendingClaudeMissingSessionRetry(chatId)
  );
}

/** The pickers set these selects; a choice takes effect here. */
function wireSelects(app: Hub): void {
  function onChoice(id: string, choose: (select: HTMLSelectElement) => void): void {
    const select = findById(id, HTMLSelectElement);
    select?.addEventListener('change', () => choose(select));
  }

  onChoice('model-select', (select) => chooseModel(app, select));
  onChoice('reasoning-level-select', (select) => {
    const model = currentModel(app);
    app.setReasoningLevelForModel(model, select.value);
    select.value = app.getReasoningLevelForModel(model);
    app.syncComposerFooterControls();
  });
  onChoice('quorvex-credit-priority-select', (select) => app.setQuorvexCreditsRoutePriority(select.value));
}

const currentModel = (app: Hub): string =>
  app.coerceModelForProvider(app.modelProvider ?? '', app.selectedModel ?? '');

function chooseModel(app: Hub, select: HTMLSelectElement): void {
  const wanted = select.value;
  if (!wanted) return;
  if (wanted === ADD_MORE_MODELS) {
    select.value = app.selectedModel ?? '';
    app.syncComposerFooterControls();
    app.returnToLoginScreen();
    return;
  }
  const provider = app.getProviderForModel(wanted) ?? app.normalizeModelProvider(app.modelProvider);
  const model = app.coerceModelForProvider(provider, wanted);
  // In one step: nobody may see the new provider with the old model.
  app.updateModelSelection({ provider, model });
  app.applyDefaultAutoPlaytestForMode(app.isUseQuorvexCreditsEnabled(), provider);
  select.value = model;
  app.refreshReasoningOptions();
}

function wireToggles(app: Hub): void {
  /** The click ends at the control: the menus around it would take it for their own. */
  function onToggle(id: string, toggle: () => void): void {
    findById(id)?.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      toggle();
    });
  }

  onToggle('composer-fast-mode-control', () => {
    const model = currentModel(app);
    if (app.supportsFastModeForModel(model)) app.setCodexFastMode(!app.shouldUseFastModeForModel(model));
  });
  onToggle('composer-credits-fast-control', () => {
    const model = currentModel(app);
    if (!app.supportsQuorvexCreditsFastModeForModel(model)) return;
    app.setQuorvexCreditsFastMode(!app.shouldUseQuorvexCreditsFastModeForModel(model));
  });
  onToggle('composer-auto-playtest-control', () => app.toggleAutoPlaytest());

  // Without the focus its cost popover hides.
  const creditsFastMode = findById('composer-credits-fast-control');
  creditsFastMode?.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') creditsFastMode.blur();
  });
}
