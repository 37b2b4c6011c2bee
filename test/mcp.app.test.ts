/** The way of an MCP connection through the whole application: from the settings page to the helper. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { openMcp, pasteServers } from './mcp-steps.ts';
import { watchFrames } from './sent-frames.ts';

/**
 * The same text stands in an argument, an environment variable and an address, so a single search
 * covers all three.
 */
const TOKEN = 'ntn_not_for_any_log';

let run: AppRun;

// An empty value stands for a machine without protected storage, which the MCP page then mentions.
shareRun({ env: { QUORVEX_KEYCHAIN: '' } }, (fresh) => {
  run = fresh;
});

test('a server and a vault reach the helper, also after a reload, and the token stands nowhere else', async () => {
  const frames = await watchFrames<{ mcp_servers?: unknown[] }>(run);
  // Looks from the newest frame backwards and skips those without a server list. It gives
  // undefined until one was sent, so the checks poll it.
  const sentList = () => frames.findLast(({ mcp_servers }) => mcp_servers)?.mcp_servers;
  const notion = { command: 'npx', args: ['-y', 'notion', `--token=${TOKEN}`], env: { NOTION_TOKEN: TOKEN } };
  const web = { url: `https://mcp.example/tools?apiKey=${TOKEN}` };
  // What the page adds to the pasted entries is spelled out: a name, `enabled`, and a type,
  // `stdio` for a command and `http` for a `url`. The order doesn't matter, and further servers
  // may be present.
  const list = [
    expect.objectContaining({ name: 'obsidian', vault_path: join(run.userData, 'vaults', 'Game design') }),
    { name: 'notion', enabled: true, type: 'stdio', ...notion },
    { name: 'web', enabled: true, type: 'http', ...web },
  ];
  await openMcp(run);
  await run.waitForText('no protected storage', '#mcp-panel');
  await run.click('[data-control="vault"]');
  await run.waitForText('2 tools', '#mcp-obsidian-container');
  await pasteServers(run, { notion, web });
  await run.waitForText('2 tools', '[data-server="notion"]');
  await expect.poll(sentList).toEqual(expect.arrayContaining(list));
  expect(await run.page.content()).not.toContain(TOKEN);

  // Emptied first, so that the list found below can only come from after the reload.
  frames.length = 0;
  await run.reload();
  await expect.poll(sentList).toEqual(expect.arrayContaining(list));
  expect(await run.page.evaluate('JSON.stringify(localStorage)')).not.toContain(TOKEN);
  expect(await readFile(join(run.userData, 'quorvex-renderer.log'), 'utf8')).not.toContain(TOKEN);
});

test('servers that never answer leave room for what is to be saved', async () => {
  const frames = await watchFrames<{ mcp_servers?: { name: string; enabled: boolean }[] }>(run);
  // The fault is in place before any server is added, so each of their connection tests stays
  // open.
  await run.setSwitches({ faults: [{ route: 'POST /setup/mcp/test', effect: 'hang' }] });
  await openMcp(run);
  // Seven servers, `hangs_a` to `hangs_g`: one more than the six connections that Chromium opens
  // to one host over HTTP/1.1.
  const names = [...'abcdefg'].map((letter) => `hangs_${letter}`);
  await pasteServers(run, Object.fromEntries(names.map((name) => [name, { command: 'npx' }])));
  await run.click('[data-control="switch:hangs_a"]');
  // Gives undefined while no sent list has the server, and that doesn't pass for `false`: the poll
  // ends only when a list with the server switched off has gone out.
  const isOn = () =>
    frames.findLast(({ mcp_servers }) => mcp_servers)?.mcp_servers?.find(({ name }) => name === 'hangs_a')
      ?.enabled;
  await expect.poll(isOn).toBe(false);
  await run.click('[data-settings-section="general"]');
  await run.page.type('#input-custom-prompt', 'Saved.');
  await run.click('#btn-save-settings');
  // The dialog closes only if saving gets through while the connection tests are still hanging.
  await run.page.waitForSelector('#settings-modal', { hidden: true });
});

test('an older helper asks for an update, and the servers stay stored', async () => {
  await openMcp(run);
  await pasteServers(run, { docs: { command: 'npx', args: ['-y', 'docs'] } });
  await run.click('#btn-save-settings');
  await run.setSwitches({ older: true });
  // The page is opened anew after each change of the switches here, so that it meets the helper as
  // it is now.
  await openMcp(run);
  await run.waitForText('Update required', '#mcp-panel');
  expect(await run.page.$('#mcp-obsidian-section.hidden')).not.toBeNull();
  await run.click('#btn-cancel-settings');
  await run.setSwitches({});
  await openMcp(run);
  // The command and its arguments, joined by spaces, as they were pasted before the helper became
  // older.
  await run.waitForText('npx -y docs', '#mcp-panel');

  // Once a newer one has taken its place, they are back by themselves.
  await run.click('#btn-cancel-settings');
  await run.setSwitches({ older: true });
  await openMcp(run);
  await run.waitForText('Update required', '#mcp-panel');
  await run.setSwitches({});
  // This time the page isn't opened again: the lost connection alone has to bring the servers
  // back.
  await run.page.evaluate('app.wsManager.ws.close()');
  await run.waitForText('npx -y docs', '#mcp-panel');
});
