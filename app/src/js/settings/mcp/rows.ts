/** The rows of the Obsidian card and of the server card. */
import { lastNameOf } from '../../core/text.ts';
import type { McpServer, ObsidianMcpServer } from '../../protocol/frames.ts';
import { type Child, el } from '../../ui/dom.ts';
import type { IconName } from '../../ui/icons.ts';
import type { Row } from '../../ui/row-list.ts';
import {
  badge,
  button,
  controls,
  IN_HAND,
  noticeBlock,
  noticeRow,
  rowLine,
  rowSwitch,
  rowText,
  tile,
} from '../../ui/settings-pieces.ts';
import { describeStatus, type TestStatus, type Vault } from './helper-requests.ts';
import { describeServer } from './parsers.ts';
import { type CustomServer, MCP_PRESETS } from './presets.ts';
import type { EditSubject } from './server-draft.ts';

/**
 * What a row can ask of the panel. The results typed unknown may be promises, which the rows don't
 * wait for.
 */
export interface RowActions {
  update(name: string, patch: { enabled?: boolean; read_only?: boolean }): void;
  remove(name: string): void;
  startEdit(subject: EditSubject): void;
  install(): unknown;
  changeVault(): unknown;
  chooseFolder(): unknown;
  connect(path: string): void;
  closePicker(): void;
}

/**
 * For rows whose look depends on nothing but their key. Whatever can differ between two drawings
 * therefore has to be part of the key.
 */
const fixed = (key: string, draw: () => HTMLElement): Row => ({ key, shows: null, draw });

const row = (...content: Child[]) => el('div', { class: 'settings-row mcp-row' }, content);

const buttonRow = (...buttons: HTMLElement[]) => row(controls(...buttons));

/**
 * "testing" is a plain string without ok or tools, so it has to be dealt with first. A successful
 * test lists its tools in the tooltip.
 */
function statusBadge(status: TestStatus): HTMLElement {
  const text = describeStatus(status);
  if (status === 'testing') return badge(text);
  if (!status.ok) return badge(text, 'error');
  const count = badge(text, 'ok');
  count.title = status.tools.join(', ');
  return count;
}

function errorBlock(status: TestStatus | undefined): Child {
  // Rules out a missing status and "testing" in one go, as neither is an object. Only a finished
  // test that failed gets a block.
  if (typeof status !== 'object' || status.ok) return null;
  // A long error scrolls, also by keyboard.
  return el('pre', { class: 'mcp-error', tabIndex: 0 }, status.error || 'Unknown error');
}

function connectionRow(
  server: McpServer,
  drawing: IconName,
  title: string,
  line: Child[],
  ...rest: Child[]
): HTMLElement {
  const element = row(
    tile(drawing),
    rowText(title, el('span', { class: 'settings-row-desc mcp-line' }, line)),
    ...rest,
  );
  // A server that is switched off keeps its row and is only marked by the class.
  element.classList.toggle('is-off', !server.enabled);
  element.dataset.server = server.name;
  return element;
}

export function textRow(title: string, text: string): Row {
  // The title alone is the key, so one title must not be used with changing texts.
  return fixed(title, () => row(rowText(title, rowLine(text))));
}

export function noteRow(text: string): Row {
  return fixed(text, () => row(el('span', { class: 'settings-row-note' }, text)));
}

export function refusalRow(text: string): Row {
  // With the text as key, a different refusal counts as a different row.
  return fixed(text, () => noticeRow(noticeBlock({ kind: 'error', text }), IN_HAND));
}

// ---- Obsidian

export function installRow(busy: boolean, actions: RowActions): Row {
  const label = busy ? 'Installing…' : 'Install';
  // Shares the control name "vault" with Change vault and Choose folder, so the panel can keep the
  // focus in this card as its rows give way to one another.
  const install = () =>
    button(label, () => actions.install(), {
      look: 'btn primary',
      control: 'vault',
      name: `${label} Obsidian`,
      busy,
    });
  // The key stays the same while shows carries the busy state, the one thing that alters this row.
  return {
    key: 'install',
    shows: busy,
    draw: () => row(tile('gem'), rowText('Obsidian', rowLine('Use your notes in chat')), install()),
  };
}

export function vaultRows(
  vault: ObsidianMcpServer,
  status: TestStatus | undefined,
  actions: RowActions,
): Row[] {
  const { name, enabled, read_only: readOnly, vault_path: path } = vault;
  // A vault without a test status reads "Connected"; once there is one, its badge takes that
  // place. Only the last part of the path is written out, with the whole path in the tooltip.
  const drawVault = () =>
    connectionRow(
      vault,
      'gem',
      'Obsidian',
      [
        status ? statusBadge(status) : badge('Connected', 'ok'),
        el('span', { class: 'mcp-summary', title: path }, lastNameOf(path)),
      ],
      rowSwitch('Obsidian', 'vault-enabled', enabled, (wanted) => actions.update(name, { enabled: wanted })),
      errorBlock(status),
    );
  const drawReadOnly = () =>
    row(
      rowText('Read only'),
      rowSwitch('Read only', 'vault-read-only', readOnly, (wanted) =>
        actions.update(name, { read_only: wanted }),
      ),
    );
  // The switches have rows of their own, so a change of read_only doesn't touch what the vault row
  // shows. Disconnect acts on the name it was drawn with, which is why that name is in the key of
  // the button row.
  return [
    { key: 'vault', shows: [enabled, path, status], draw: drawVault },
    { key: 'read-only', shows: readOnly, draw: drawReadOnly },
    fixed(`vault-buttons:${name}`, () =>
      buttonRow(
        button('Change vault', () => actions.changeVault(), { control: 'vault' }),
        button('Disconnect', () => actions.remove(name), { look: 'btn quiet' }),
      ),
    ),
  ];
}

export function pickerRows(vaults: readonly Vault[] | 'loading', actions: RowActions): Row[] {
  // The text serves as the key, so "Looking for vaults…" and "No vaults found" are two different
  // rows. The status role lets screen readers announce them.
  const line = (text: string, busy = false) =>
    fixed(text, () =>
      row(
        busy && el('span', { class: 'spin' }),
        el('span', { class: 'settings-row-desc', attrs: { role: 'status' } }, text),
      ),
    );
  // Keyed by position: two vaults give "choice:0" and "choice:1". Name and path are in shows
  // because a later search may put another vault in the same place.
  const choice = ({ name, path }: Vault, index: number): Row => ({
    key: `choice:${index}`,
    shows: [name, path],
    draw: () =>
      row(
        tile('folder'),
        rowText(el('span', { title: path }, name)),
        button('Connect', () => actions.connect(path), { name: `Connect ${name}` }),
      ),
  });
  // While loading there is one line with a spinner. An empty result gives no rows here and is
  // replaced by "No vaults found" below; the buttons follow in every case.
  const found = vaults === 'loading' ? [line('Looking for vaults…', true)] : vaults.map(choice);
  return [
    ...(found.length > 0 ? found : [line('No vaults found')]),
    fixed('picker-buttons', () =>
      buttonRow(
        button('Choose folder…', () => actions.chooseFolder(), { control: 'vault' }),
        button('Cancel', () => actions.closePicker(), { look: 'btn quiet' }),
      ),
    ),
  ];
}

// ---- servers

export function serverRow(server: CustomServer, status: TestStatus | undefined, actions: RowActions): Row {
  const { name, enabled, type } = server;
  // The same text is used for the line and its tooltip, so describeServer() has to keep secrets
  // out of it for both.
  const summary = describeServer(server);
  // The Edit button and the switch carry the server's name in their control names, so that the
  // focus finds the right row again after a redraw.
  const draw = () =>
    connectionRow(
      server,
      type === 'http' ? 'globe' : 'square-terminal',
      name,
      [status && statusBadge(status), el('span', { class: 'mcp-summary mcp-code', title: summary }, summary)],
      button('Edit', () => actions.startEdit({ original: server }), {
        look: 'btn small quiet',
        control: `edit:${name}`,
        name: `Edit ${name}`,
      }),
      rowSwitch(`${name} MCP server`, `switch:${name}`, enabled, (wanted) =>
        actions.update(name, { enabled: wanted }),
      ),
      errorBlock(status),
    );
  // Any part of the record may change the summary or what Edit hands over, so the whole server
  // counts here, along with its status.
  return { key: `server:${name}`, shows: [server, status], draw };
}

export function addRows(servers: readonly CustomServer[], actions: RowActions): Row[] {
  // Compared by name only: a server written by hand and called "figma" hides the Figma row too,
  // and removing it brings the row back.
  const presets = MCP_PRESETS.filter(({ server }) => !servers.some(({ name }) => name === server.name)).map(
    (preset) =>
      fixed(`preset:${preset.id}`, () =>
        row(
          tile(preset.id),
          rowText(preset.title, rowLine(preset.sub)),
          button('Add', () => actions.startEdit({ preset }), {
            control: `preset:${preset.id}`,
            name: `Add ${preset.title}`,
          }),
        ),
      ),
  );
  // Both forms of the add row use this button, so the control "add" exists with an empty list as
  // well as a filled one.
  const add = () => button('Add server', () => actions.startEdit({}), { control: 'add' });
  const first = () =>
    row(tile('plus'), rowText('Add a server', rowLine('Any MCP server, by command or URL')), add());
  // The list passed in doesn't hold the vault. With only Obsidian connected it is empty, and the
  // longer row with its explanation is shown.
  return [...presets, servers.length > 0 ? fixed('add', () => buttonRow(add())) : fixed('add-first', first)];
}
