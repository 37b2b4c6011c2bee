import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import dialogs from '../../../markup/setup/rojo.html?raw';
import type { ShellBridge } from '../../core/bridge.ts';
import { asSafeMarkup } from '../../core/markup.ts';
import { mountComposer } from '../../testing/composer-kit.ts';
import { createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { byId, fromMarkup } from '../../ui/dom.ts';
import { wireIpc } from '../../wiring/wire-ipc.ts';
import { RojoManager } from './rojo-manager.ts';

const [startRojo, stopRojo] = [vi.fn(), vi.fn()];
let hub: TestHub;
let rojo: RojoManager;

beforeEach(() => {
  mountComposer();
  document.body.append(fromMarkup(asSafeMarkup(dialogs)));
  vi.stubGlobal('shellBridge', { startRojo, stopRojo });
  hub = createTestHub();
  hub.projectDir = '/games/obby';
  rojo = new RojoManager(hub);
});

afterEach(() => {
  vi.resetAllMocks();
  vi.unstubAllGlobals();
});

const row = () => byId('btn-rojo-secondary').textContent;
const error = () => document.querySelector('.modal:not(.hidden) #rojo-error-message')?.textContent;

test.each([
  [{ success: true, running: true }, 'Stop file sync', undefined],
  [
    { success: false, error: 'Rojo is already running', running: true },
    'Stop file sync',
    'Rojo is already running',
  ],
  [{ success: false, error: '', details: ' \n' }, 'Start file sync', 'An error occurred'],
  [new Error('The host is gone'), 'Start file sync', 'The host is gone'],
])('a start that ends in %j', async (answer, text, message) => {
  startRojo.mockImplementation(() =>
    answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer),
  );
  const clicks = [rojo.toggle(), rojo.toggle()];
  expect(row()).toBe('Starting…');
  await Promise.all(clicks);
  expect([startRojo.mock.calls, row(), error()]).toEqual([[['/games/obby']], text, message]);
  expect(byId('rojo-error-log-container').classList).toContain('hidden');
});

test.each([
  ['', 'btn-ok-rojo-error'],
  ['And', 'input-message'],
])('when a start fails after the user has written %j, the keyboard is at %s', async (written, focused) => {
  startRojo.mockImplementation(async () => {
    // The end of the process is told first.
    rojo.showError('Rojo server stopped unexpectedly');
    byId('input-message', HTMLTextAreaElement).value = written;
    return { success: false, error: 'No Rojo project file found' };
  });
  byId('input-message').focus();
  await rojo.toggle();
  expect(document.activeElement?.id).toBe(focused);
});

test('a stop that fails leaves the server running and the row usable', async () => {
  rojo.running = true;
  stopRojo.mockResolvedValue({ success: false, error: 'Access denied' });
  await rojo.toggle();
  expect([row(), error()]).toEqual(['Stop file sync', 'Failed to stop Rojo']);
  expect(byId('rojo-error-details').textContent).toBe('Access denied');
  expect(byId('btn-rojo', HTMLButtonElement).disabled).toBe(false);
});

test('without a folder there is no row, and nothing starts', async () => {
  rojo.updateButton();
  hub.projectDir = null;
  rojo.updateButton();
  await rojo.toggle();
  expect(byId('btn-rojo').classList).toContain('hidden');
  expect(byId('rojo-setup-modal').classList).not.toContain('hidden');
  expect(startRojo).not.toHaveBeenCalled();
});

test('while a server runs, every project shows whose folder it serves, until that project is deleted', async () => {
  startRojo.mockImplementation(async (projectDir) => ({ success: true, running: true, projectDir }));
  stopRojo.mockResolvedValue({ success: true, running: false });
  await rojo.toggle();
  for (const folder of ['/games/race', null]) {
    hub.projectDir = folder;
    rojo.updateButton();
    expect(byId('btn-rojo').textContent).toMatch(/Rojo\s*obby\s*Stop file sync/);
  }
  await rojo.stopServing('/games/race');
  expect(stopRojo).not.toHaveBeenCalled();
  await rojo.stopServing('/games/obby');
  expect(stopRojo).toHaveBeenCalledOnce();
  expect(byId('btn-rojo').classList).toContain('hidden');
});

test('a start that is refused shows which folder is served', async () => {
  const getRojoStatus = async () => ({ running: true, projectDir: 'C:\\games\\race\\' });
  vi.stubGlobal('shellBridge', { startRojo, getRojoStatus });
  startRojo.mockResolvedValue({ success: false, error: 'Rojo is already running', running: true });
  await rojo.toggle();
  expect([byId('btn-rojo-folder').textContent, error()]).toEqual(['race', 'Rojo is already running']);
});

test('a server whose end is told late leaves the next one shown as running', async () => {
  const onRojoStopped = vi.fn<ShellBridge['onRojoStopped']>();
  let running = true;
  const getRojoStatus = async () => ({ running, projectDir: running ? '/games/obby' : null });
  vi.stubGlobal('shellBridge', { startRojo, getRojoStatus, onRojoStopped });
  hub.rojoManager = rojo;
  wireIpc(hub);
  startRojo.mockResolvedValue({ success: true, running: true });
  await rojo.toggle();
  const tellEnd = async () => {
    onRojoStopped.mock.lastCall?.[0]({ code: null });
    await new Promise((resolve) => setTimeout(resolve));
  };
  await tellEnd();
  expect([row(), byId('btn-rojo-folder').textContent]).toEqual(['Stop file sync', 'obby']);
  running = false;
  await tellEnd();
  expect(row()).toBe('Start file sync');
});

test('the log keeps its newest thousand entries until it is cleared', () => {
  rojo.showLogsModal();
  for (let line = 0; line <= 1000; line += 1) rojo.addLog('stdout', `<${line}>`);
  const lines = [...document.querySelectorAll('.log-stdout')].map((line) => line.textContent);
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([1000, '<1>', '<1000>']);
  expect(byId('rojo-logs-content').textContent).not.toContain('No logs yet');
  rojo.clearLogs();
  expect(byId('rojo-logs-content').textContent).toBe('No logs yet. Start the Rojo server to see output.');
});
