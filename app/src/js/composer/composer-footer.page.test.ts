/** Which models the composer offers, and when it moves the selection. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mountComposer } from '../testing/composer-kit.ts';
import { createTestHub, type TestHub } from '../testing/test-hub.ts';
import { byId } from '../ui/dom.ts';
import { ComposerFooter } from './composer-footer.ts';

const OPUS = 'claude-opus-5-5[1m]';
const SIGNED_IN = { authenticated: true, testOutput: null };
const failed = (testOutput: string | null) => ({ authenticated: false, testOutput });

const getClaudeCliStatus = vi.fn<() => Promise<object>>();
const getCodexCliStatus = vi.fn<() => Promise<object>>();
let hub: TestHub;

beforeEach(() => {
  localStorage.clear();
  getClaudeCliStatus.mockReset().mockResolvedValue(SIGNED_IN);
  getCodexCliStatus.mockReset().mockResolvedValue(SIGNED_IN);
  vi.stubGlobal('shellBridge', { getClaudeCliStatus, getCodexCliStatus });
  mountComposer();
  hub = createTestHub();
  hub.composerFooter = new ComposerFooter(hub);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const listed = () =>
  [...byId('model-select', HTMLSelectElement).options]
    .filter(({ hidden }) => !hidden)
    .map(({ text }) => text);

test.each([
  [null, 'gpt-6-astra'],
  ['Not logged in · Please run /login', 'gpt-6-astra'],
  ['Invalid API key', 'gpt-6-astra'],
  ['API Error: 529 overloaded', OPUS],
  ['Command failed: claude login status (timed out)', OPUS],
])('a failed Claude check that printed %j selects %s', async (output, model) => {
  getClaudeCliStatus.mockResolvedValue(failed(output));
  await hub.refreshModelOptions();
  expect(hub.selectedModel).toBe(model);
  expect(byId('model-select', HTMLSelectElement).value).toBe(model);
});

test('a check that the host rejects keeps the selection', async () => {
  getClaudeCliStatus.mockRejectedValue(new Error('gone'));
  await hub.refreshModelOptions();
  expect(hub.selectedModel).toBe(OPUS);
});

test('a free ChatGPT plan leaves one model; a retired one stays selected without being listed', async () => {
  getClaudeCliStatus.mockResolvedValue(failed(null));
  getCodexCliStatus.mockResolvedValue({ ...SIGNED_IN, accountPlanRaw: 'free' });
  for (const [model, kept, shown] of [
    ['gpt-6.1-sol', 'gpt-5.6-terra', 'GPT-5.6 Terra'],
    ['gpt-5.5', 'gpt-5.5', 'GPT-5.5'],
  ]) {
    hub.updateModelSelection({ provider: 'codex', model });
    await hub.refreshModelOptions();
    expect(listed()).toEqual(['GPT 5.6 Terra', 'Add more models']);
    expect([hub.selectedModel, byId('composer-model-label').textContent]).toEqual([kept, shown]);
  }
});

test('without any sign-in nothing is offered and the selection stays', async () => {
  getClaudeCliStatus.mockResolvedValue(failed(null));
  getCodexCliStatus.mockResolvedValue(failed('Not logged in'));
  await hub.refreshModelOptions();
  expect(listed()).toEqual(['Unavailable', 'Add more models']);
  expect(byId('composer-model-label').textContent).toBe('Unavailable');
  expect(byId('composer-model-effort').textContent).toBe('');
  expect(hub.selectedModel).toBe(OPUS);
});

test('a slow refresh of the own route changes nothing once the route has changed', async () => {
  getCodexCliStatus.mockResolvedValue({ ...SIGNED_IN, accountPlanRaw: 'free' });
  const slow = hub.refreshModelOptions();
  hub.updateModelSelection({ useQuorvexCredits: true, provider: 'codex', model: 'gpt-6.1-sol' });
  await Promise.all([hub.refreshModelOptions(), slow]);
  expect(listed()).toEqual(['Claude Opus 5.5', 'GPT 6 Astra', 'GPT 6.1 Sol', 'GPT 6 Luna', 'GPT 5.6 Terra']);
  expect([hub.selectedModel, hub.isCodexFreeAccount()]).toEqual(['gpt-6.1-sol', false]);
});

test('before the CLIs have ever answered, the own route lists the models of the provider in use', async () => {
  hub.updateModelSelection({ useQuorvexCredits: true });
  await hub.refreshModelOptions();
  hub.updateModelSelection({ useQuorvexCredits: false });
  const answered = hub.refreshModelOptions();
  expect(listed()).toEqual(['Claude Opus 5.5', 'Claude Fable 5.1', 'Claude Sonnet 5.5', 'Add more models']);
  await answered;
});

test('the effort on show follows a chat that is migrated in the background', async () => {
  hub.updateModelSelection({ useQuorvexCredits: true, provider: 'codex', model: 'gpt-6.1-sol' });
  await hub.refreshModelOptions();
  const seed = { reasoningLevel: 'xhigh', model: 'gpt-5.5' } as const;
  if (hub.activeChat) hub.migrateLegacyQuorvexCreditsChat({ ...hub.activeChat, ...seed, id: 'unseen' });
  await expect.poll(() => byId('composer-model-effort').textContent).toBe('Extra High');
});

test('the effort on show follows a plan that someone else has asked for', async () => {
  hub.updateModelSelection({ provider: 'codex', model: 'gpt-5.6-terra' });
  hub.setReasoningLevelForModel('gpt-5.6-terra', 'ultra');
  await hub.refreshModelOptions();
  getCodexCliStatus.mockResolvedValue({ ...SIGNED_IN, accountPlanRaw: 'free' });
  await hub.getModelAuthMap();
  expect([hub.getReasoningLevelForModel(), byId('composer-model-effort').textContent]).toEqual([
    'medium',
    'Medium',
  ]);
});

test('a helper that never tells the ChatGPT account doesn’t keep the list empty', async () => {
  vi.useFakeTimers();
  hub.setupFlow = Object.assign(hub.setupFlow, { getHelperSetup: () => new Promise<never>(() => {}) });
  await Promise.all([hub.refreshModelOptions(), vi.advanceTimersByTimeAsync(10_000)]);
  expect(listed()).toContain('GPT 6.1 Sol');
});
