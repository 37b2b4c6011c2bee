/*
 * Runs the announcements through a test hub on their real markup, with a composer input beside it.
 * The default state is a Codex model without credits and both sign-ins present; tests then change
 * the credits, the sign-ins or the plan. Results are read from the returned boolean, the visible
 * headings and the focused element.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import markup from '../../markup/composer/announcements.html?raw';
import { asSafeMarkup } from '../core/markup.ts';
import { createTestHub, type TestHub } from '../testing/test-hub.ts';
import { byId, el, fromMarkup } from '../ui/dom.ts';

let hub: TestHub;

beforeEach(() => {
  localStorage.clear();
  document.body.replaceChildren(el('textarea', { id: 'input-message' }), fromMarkup(asSafeMarkup(markup)));
  hub = createTestHub();
  hub.updateModelSelection({ provider: 'codex', model: 'gpt-6.1-sol', useQuorvexCredits: false });
  hub.getModelAuthMap = async () => ({ claude: true, codex: true });
});

/**
 * Fable is tried only when Astra has returned false, so one call opens at most one dialog.
 */
const announce = async () =>
  (await hub.maybeShowAstraAnnouncement()) || (await hub.maybeShowFable51Announcement());
/**
 * Two open dialogs would give both titles joined by a comma and fail the comparison; none gives an
 * empty string.
 */
const shown = () => [...document.querySelectorAll('.modal:not(.hidden) h2')].map((h) => h.textContent).join();

test.each([
  // credits, Claude, Codex, free plan
  [true, false, false, false, 'GPT-6 Astra'],
  [false, true, true, false, 'GPT-6 Astra'],
  [false, true, true, true, 'Claude Fable 5.1'],
  [false, true, false, false, 'Claude Fable 5.1'],
  [false, false, true, true, ''],
])('credits %s, Claude %s, Codex %s, free plan %s: %s', async (managed, claude, codex, isFree, title) => {
  hub.updateModelSelection({ useQuorvexCredits: managed });
  hub.getModelAuthMap = async () => ({ claude, codex });
  hub.isCodexFreeAccount = () => isFree;
  expect([await announce(), shown()]).toEqual([title !== '', title]);
  // Where Astra is turned down before its text is replaced, as on a free plan, this reads the
  // wording of the markup itself.
  expect(byId('astra-announcement-access').textContent.includes('Credits')).toBe(managed);
});

test('each shows until it is closed; Fable never on credits', async () => {
  await announce();
  expect(document.activeElement).toBe(byId('btn-astra-try'));
  hub.closeAstraAnnouncement();
  hub.updateModelSelection({ useQuorvexCredits: true });
  // Astra is held back by its stored key, Fable by the credits.
  expect(await announce()).toBe(false);
  hub.updateModelSelection({ useQuorvexCredits: false });
  expect([await announce(), shown()]).toEqual([true, 'Claude Fable 5.1']);
  hub.selectFable51AndCloseAnnouncement();
  expect([hub.modelProvider, hub.selectedModel]).toEqual(['claude', 'claude-fable-5-1[1m]']);
  expect([await announce(), shown()]).toEqual([false, '']);
});

test('whoever begins to type while the sign-ins are read sees it too, and keeps the keyboard', async () => {
  vi.spyOn(navigator.userActivation, 'hasBeenActive', 'get').mockReturnValue(true);
  // Not awaited yet: the call has stopped at the sign-ins, so the focus and the typing below
  // happen before the dialog opens.
  const announced = announce();
  const editor = byId('input-message', HTMLTextAreaElement);
  editor.focus();
  editor.value = 'make';
  expect([await announced, document.activeElement]).toEqual([true, editor]);
});

test('sign-ins that cannot be read announce nothing', async () => {
  // The rejection counts as signed out for both providers, so `announce` resolves to false and
  // doesn't throw.
  hub.getModelAuthMap = () => Promise.reject(new Error('no host'));
  expect(await announce()).toBe(false);
});
