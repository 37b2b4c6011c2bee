import { afterEach, expect, test, vi } from 'vitest';
import { createTestHub } from '../testing/test-hub.ts';
import { byId, el } from '../ui/dom.ts';
import { wireCliUpdates } from './cli-updates.ts';

afterEach(() => {
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const long = 'x'.repeat(8000);

test.each([
  [
    'lines and success',
    'data: a\ndata:  b\n\nevent: done\ndata: success',
    200,
    'a\nb',
    'upgrade-status success',
  ],
  [
    'success after an error',
    'event: error\ndata: no\n\ndata: more\n\nevent: done\ndata: success',
    200,
    'no\nmore',
    'upgrade-status error',
  ],
  ['no word of its end', 'data: a', 200, 'a', 'upgrade-status success'],
  ['a refusal without events', '<html>', 502, 'Request failed (502)', 'upgrade-status error'],
  ['a refusal in its own words', 'data: no disk', 500, 'no disk', 'upgrade-status error'],
  ['nothing', '', 200, '', 'upgrade-status success hidden'],
  ['too much', `data: a\n\ndata: ${long}`, 200, `${long}\n...[truncated]`, 'upgrade-status success'],
])('an upgrade that answers with %s', async (_case, answer, status, text, look) => {
  vi.stubGlobal('fetch', async () => new Response(answer, { status }));
  document.body.append(
    el('button', { id: 'btn-upgrade-claude' }, 'Check for Updates'),
    el(
      'div',
      { id: 'upgrade-claude-status', class: 'hidden' },
      el('p', { id: 'upgrade-claude-status-text' }),
    ),
  );
  wireCliUpdates(createTestHub());
  const button = byId('btn-upgrade-claude', HTMLButtonElement);
  button.click();
  expect([button.disabled, button.textContent]).toEqual([true, 'Checking...']);
  await vi.waitFor(() => expect(button.disabled).toBe(false));
  expect(button.textContent).toBe('Check for Updates');
  expect(byId('upgrade-claude-status-text').textContent).toBe(text);
  expect(byId('upgrade-claude-status').className).toBe(look);
});
