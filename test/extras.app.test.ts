/** The extras panel with Rojo, and an announcement, in a small window and by keyboard. */
import { rm } from 'node:fs/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { findProcesses } from './processes.ts';
import { installRojo, openChatInRojoProject, rojoProjectFile } from './rojo-steps.ts';

let run: AppRun;

shareRun({ prepare: installRojo }, (fresh) => {
  run = fresh;
});
beforeEach(() => run.page.setViewport({ width: 800, height: 600 }));

async function press(...keys: Parameters<AppRun['page']['keyboard']['press']>[0][]): Promise<void> {
  for (const key of keys) await run.page.keyboard.press(key);
}

const openDialogs = () => run.page.$$eval('.modal:not(.hidden)', (modals) => modals.map(({ id }) => id));

async function highlightRojo(): Promise<void> {
  await run.page.waitForSelector('#composer-extras-panel[hidden]');
  await run.page.waitForSelector('#input-message:focus');
  // While the server starts or stops, its row takes no key.
  await run.page.waitForSelector('#btn-rojo:enabled');
  await press('Tab', 'Enter', 'ArrowUp');
}

async function toggleRojo(until: string): Promise<void> {
  await highlightRojo();
  await press('Enter');
  await run.page.waitForSelector(until);
}

test.skipIf(process.platform === 'win32')(
  'Rojo starts, logs, stops, crashes and fails to start',
  async () => {
    await openChatInRojoProject(run);
    await toggleRojo('#btn-rojo.running');
    await highlightRojo();
    await press('ContextMenu', 'Enter');
    await run.waitForText('<Workspace> & its children', '#rojo-logs-content');
    await press('Enter');

    await run.reload();
    await run.page.waitForSelector('#btn-rojo.running');
    await run.newChat();
    await toggleRojo('#btn-rojo:not(.running)');
    // The new server waits for the end of the old one, which had written to its error output.
    await toggleRojo('#btn-rojo.running');
    expect(await openDialogs()).toEqual([]);

    await rm(rojoProjectFile(run));
    await run.waitForText('Rojo server stopped unexpectedly', '#rojo-error-modal');
    // It has come up by itself, and has left the keyboard in the composer.
    await press('Tab', 'Enter');
    await toggleRojo('#rojo-error-modal:not(.hidden)');
    await run.waitForText('No Rojo project file found', '#rojo-error-modal');
    await press('Tab', 'Enter');
    await run.page.waitForSelector('#input-message:focus');
  },
);

test.skipIf(process.platform === 'win32')(
  'the next start ends a Rojo server that has outlived a crash, and another can start',
  async () => {
    await openChatInRojoProject(run);
    await toggleRojo('#btn-rojo.running');
    const findServers = () =>
      findProcesses(run.userData).filter(({ command }) => command.includes('rojo serve'));
    const [server] = findServers();
    for (const { pid, command } of findProcesses(run.userData)) {
      if (command.includes('host.mjs')) process.kill(pid, 'SIGKILL');
    }
    await run.application.ended;
    // For a moment the command's own children look like it.
    expect(findServers()).toContainEqual(server);
    await run.start();
    await vi.waitFor(() => expect(findServers()).toEqual([]));
    await run.newChat();
    await toggleRojo('#btn-rojo.running');

    // A project without a folder shows what is served, and its deletion ends that.
    await run.page.evaluate('app.projectManager.setActive("default")');
    await run.click('#composer-extras-trigger');
    await run.waitForText('lanternfall', '#btn-rojo');
    await run.page.evaluate(`{
      const { id } = app.projects.find(({ workingDir }) => workingDir);
      app.projectManager.delete(id);
    }`);
    await vi.waitFor(() => expect(findServers()).toEqual([]));
    await run.page.waitForSelector('#btn-rojo.hidden');
  },
);

test('a model is announced to a returning user until they have answered', async () => {
  await run.newChat();
  expect(await openDialogs()).toEqual([]);
  await run.page.evaluate('localStorage.removeItem("quorvex_astra_announcement_shown")');
  await run.reload();
  // The chat that comes back below the dialog leaves it the keyboard.
  await run.page.waitForFunction('app.activeChat || !localStorage.getItem("quorvex_active_chat")');
  await run.page.waitForSelector('#astra-announcement-modal:not(.hidden)');
  await run.page.waitForSelector('#btn-astra-try:focus');
  await press('Enter');
  await run.page.waitForSelector('#astra-announcement-modal.hidden');
  expect(await run.page.evaluate('[app.selectedModel, app.getReasoningLevelForModel()]')).toEqual([
    'gpt-6-astra',
    'medium',
  ]);
  await run.page.waitForSelector('#input-message:focus');
  await run.reload();
  expect(await openDialogs()).toEqual([]);
});
