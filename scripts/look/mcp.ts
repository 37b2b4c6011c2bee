/*
 * Shows the MCP panel with no servers, with working and failing ones, and with its editor open.
 * Apart from the empty one, the states go through fresh, which gives each its own start and
 * optional helper switches, so servers saved in one don't turn up in another. Each opens the panel
 * first, then adds servers by preset, by form or by pasting, and waits for test results where they
 * matter.
 */
import type { HelperSwitches } from '../../peers/helper/switches.ts';
import { openMcp, pasteServers, saveEditor } from '../../test/mcp-steps.ts';
import type { FeatureLook, Show } from '../look-feature.ts';

/**
 * A mix for the list: an ordinary command, a long name with a long address (ten digits nine times
 * over, so 90 in a row) and a server that is switched off.
 */
const SERVERS = {
  notion: { command: 'npx', args: ['-y', '@notionhq/notion-mcp-server'] },
  'Player analytics of the tycoon game': {
    url: `https://analytics.example/mcp?game=${'1234567890'.repeat(9)}`,
  },
  blender: { command: 'uvx', args: ['blender-mcp'], disabled: true },
};

/**
 * The fault is used up after one test, so the first server tested fails and those after it can
 * answer as usual.
 */
const FIRST_TEST_FAILS: HelperSwitches = {
  faults: [
    {
      route: 'POST /setup/mcp/test',
      effect: 'fields',
      set: { ok: false, error: 'spawn npx ENOENT\nThe server ended before it answered "initialize".' },
      times: 1,
    },
  ],
};

/** Each begins with an empty list and no half-written server. */
const fresh = (show: Show, switches: HelperSwitches = {}) => ({ start: { switches }, show });

export const look: FeatureLook = {
  states: {
    async 'mcp-empty'(run) {
      await openMcp(run);
      await run.waitForText('Install', '#mcp-panel');
    },
    'mcp-preset': fresh(async (run) => {
      await openMcp(run);
      await run.click('[data-control="preset:elevenlabs"]');
      // Saved just as the preset fills it in, with nothing typed.
      await saveEditor(run);
    }),
    'mcp-address': fresh(async (run) => {
      await openMcp(run);
      await run.click('#mcp-panel [data-control="add"]');
      // Clicks the choice that isn't pressed, which brings up the field for an address.
      await run.click('.mcp-editor [aria-pressed="false"]');
      await run.page.type('#mcp-server-url-input', 'https://mcp.figma.com/mcp');
    }),
    'mcp-list': fresh(async (run) => {
      await openMcp(run);
      await pasteServers(run, SERVERS);
      // The failed test has to be seen before the vault is connected. Otherwise the single fault
      // could fall on the vault, which would then never show its 2 tools.
      await run.waitForText('Not working', '#mcp-panel');
      await run.click('[data-control="vault"]');
      await run.waitForText('2 tools', '#mcp-obsidian-container');
    }, FIRST_TEST_FAILS),
    'mcp-vaults': fresh(async (run) => {
      await openMcp(run);
      await run.click('[data-control="vault"]');
      await run.waitForText('2 tools', '#mcp-obsidian-container');
      // The same control is pressed again once the first vault is connected, and now it offers the
      // other vaults by name.
      await run.click('[data-control="vault"]');
      await run.page.waitForSelector('[aria-label="Connect Game design"]');
    }),
    'mcp-older-helper': fresh(
      async (run) => {
        await openMcp(run);
        await run.waitForText('Update required', '#mcp-panel');
      },
      { older: true },
    ),
    'mcp-paste': fresh(async (run) => {
      await openMcp(run);
      // The entry has a name but neither a command nor an address.
      await pasteServers(run, { notion: {} });
    }),
    'mcp-edit': fresh(async (run) => {
      await openMcp(run);
      const env = { NOTION_TOKEN: 'ntn_1', NOTION_CERTIFICATE: 'of several\nlines' };
      // Spreading the entry keeps its command and arguments and adds the variables. One value has
      // a line break in it, so the editor has to show more than single lines.
      await pasteServers(run, { ...SERVERS, notion: { ...SERVERS.notion, env } });
      // The row is drawn anew when its test is over.
      await run.waitForText('2 tools', '[data-server="notion"]');
      await run.click('[data-control="edit:notion"]');
    }),
  },
};
