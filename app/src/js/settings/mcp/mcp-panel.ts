/** The "MCP connections" page of the settings. Every change is saved at once and handed on to the helper. */
import type { SecretsApi } from '../../core/contracts/link.ts';
import { errorMessageOr } from '../../core/errors.ts';
import { KEYS } from '../../core/storage.ts';
import type { McpServer } from '../../protocol/frames.ts';
import { byId, setShown } from '../../ui/dom.ts';
import { HalfWritten } from '../../ui/half-written.ts';
import { type Row, RowList } from '../../ui/row-list.ts';
import { isEdited } from '../../ui/settings-pieces.ts';
import { type HelperSetup, lookUpVaults, type Vault, type VaultLookUp } from './helper-requests.ts';
import { withServers, withVault } from './list-changes.ts';
import { isVault, OBSIDIAN_PRESET } from './mcp-servers-settings.ts';
import { type CustomServer, MCP_PRESETS } from './presets.ts';
import {
  addRows,
  installRow,
  noteRow,
  pickerRows,
  type RowActions,
  refusalRow,
  serverRow,
  textRow,
  vaultRows,
} from './rows.ts';
import { type EditSubject, readTypedTexts, type ServerDraft } from './server-draft.ts';
import { type EditorActions, NO_PROTECTED_STORAGE, ServerEditor } from './server-editor.ts';
import { loadMcpServers, saveMcpServers } from './server-storage.ts';
import { ServerTests } from './server-tests.ts';

/**
 * The panel passes this whole object on to ServerTests and lookUpVaults, so it also has to meet
 * HelperSetup. onChange runs after a stored change only, and selectDirectory gives null when no
 * folder was chosen.
 */
export interface McpPanelHooks extends HelperSetup {
  secrets: SecretsApi;
  onChange(): void;
  selectDirectory(): Promise<string | null>;
}

type Card = 'obsidian' | 'servers';

/**
 * Both cards are redrawn from the fields below by render(), so a handler changes the fields first
 * and then renders. The list itself changes only in open() and commit(). The rows call back into
 * this class through RowActions.
 */
export class McpServersSettingsPanel implements RowActions {
  private servers: McpServer[] = [];
  private readonly tests: ServerTests;
  /**
   * Null while no editor is open. The same element is put back at each render, so typed text isn't
   * lost when a test result redraws the page.
   */
  private editing: ServerEditor | null = null;
  /** The open vault picker. */
  private vaults: Vault[] | 'loading' | null = null;
  /**
   * Null until the helper has first answered, which render() treats differently from an answer
   * that says "not supported".
   */
  private obsidianApp: VaultLookUp | null = null;
  private installing = false;
  /** A change outside the editor that was not made. */
  private refusal: { card: Card; text: string } | null = null;

  private readonly halfWritten: HalfWritten;
  private readonly obsidianCard = new RowList(byId('mcp-obsidian-container'));
  private readonly serverCard = new RowList(byId('mcp-servers-container'));

  constructor(private readonly hooks: McpPanelHooks) {
    this.tests = new ServerTests(hooks, () => this.render());
    this.halfWritten = new HalfWritten(KEYS.halfWrittenMcpServer, hooks.secrets);
  }

  /** What has been written stays until its own button saves or discards it. */
  async open(): Promise<void> {
    this.servers = loadMcpServers(this.hooks.secrets);
    // The list has to be loaded before this, because a stored draft is matched to its server by
    // name. An editor without edits gives way to the stored draft, or closes when there is none.
    if (!isEdited(this.editing?.element)) this.editing = this.takeUpHalfWritten();
    this.refusal = null;
    this.render();
    await this.lookAround();
  }

  /** One that was out of reach has been taken for one that is too old. */
  async onHelperConnected(): Promise<void> {
    // Only a definite false asks again. While the first answer is still awaited the value is
    // undefined, and lookAround() from open() is already on its way.
    if (this.obsidianApp?.helperSupported === false) await this.lookAround();
  }

  private async lookAround(): Promise<void> {
    const { helperSupported } = await this.lookUp();
    this.render();
    const vault = this.servers.find(isVault);
    // The vault is tested without being asked for, but only if it is switched on and has no status
    // yet. Opening the page again therefore doesn't repeat a test.
    if (helperSupported && vault?.enabled && !this.tests.statusOf(vault.name)) this.tests.start(vault);
  }

  // ---- drawing

  /** The focus stays with its control; when that is gone it moves to `nextControl`. */
  private render(nextControl?: string): void {
    // This has to be read before the cards are redrawn, since a focused element that leaves the
    // document loses the focus.
    const focused = document.activeElement;
    // Without an answer this compares undefined with false and gives true, so the page starts out
    // as if the helper were supported.
    const isSupported = this.obsidianApp?.helperSupported !== false;
    const hasApps =
      this.servers.some(isVault) || this.vaults !== null || this.obsidianApp?.installed === true;
    // Shown while the answer is awaited; after it, only with a connected vault, an open picker or
    // an installed app. With no answer and no vault, hasApps is false but !obsidianApp is true, so
    // the section is there.
    setShown('mcp-obsidian-section', isSupported && (hasApps || !this.obsidianApp));
    // Until the helper has answered, the section keeps its room: nothing below it may move under a press.
    byId('mcp-obsidian-section').classList.toggle('is-awaited', !hasApps);
    this.obsidianCard.show([...this.refusalRows('obsidian'), ...this.obsidianRows()]);
    this.serverCard.show(
      isSupported
        ? this.serverRows()
        : [
            textRow(
              'Update required',
              'Restart Quorvex to update it, then add MCP servers and connect Obsidian here.',
            ),
          ],
    );
    // With nothing focused, activeElement is normally the body, which is still connected, so the
    // focus isn't pulled into the panel.
    if (!(focused instanceof HTMLElement) || focused.isConnected) return;
    const control = (name?: string) =>
      byId('mcp-panel').querySelector<HTMLElement>(`[data-control="${name}"]`);
    // A redrawn control is found again by its data-control name, such as "switch:notes". A control
    // without a name looks for "undefined", finds nothing and leaves the choice to nextControl.
    (control(focused.dataset.control) ?? control(nextControl))?.focus();
  }

  private refusalRows(card: Card): Row[] {
    return this.refusal?.card === card ? [refusalRow(this.refusal.text)] : [];
  }

  private obsidianRows(): Row[] {
    if (this.vaults) return pickerRows(this.vaults, this);
    const vault = this.servers.find(isVault);
    return vault
      ? vaultRows(vault, this.tests.statusOf(vault.name), this)
      : [installRow(this.installing, this)];
  }

  /**
   * An open editor stands in place of the row of its server, or after all rows when the server is
   * new. The add rows are left out meanwhile, so a second editor can only be asked for through
   * another server's Edit button.
   */
  private serverRows(): (Row | HTMLElement)[] {
    const { editing } = this;
    const edited = editing?.subject.original?.name;
    const servers = this.servers.filter((server): server is CustomServer => !isVault(server));
    const rows = [
      ...this.refusalRows('servers'),
      ...servers.map((server) =>
        editing && server.name === edited
          ? editing.element
          : serverRow(server, this.tests.statusOf(server.name), this),
      ),
    ];
    if (editing) return edited ? rows : [...rows, editing.element];
    const warning = this.hooks.secrets.persistent ? [] : [noteRow(NO_PROTECTED_STORAGE)];
    return [...warning, ...rows, ...addRows(servers, this)];
  }

  // ---- the list

  /** Why the list could not be stored; null when it is. */
  private commit(servers: readonly McpServer[]): string | null {
    try {
      // When saving throws, the assignment doesn't happen and the old list stays in force. On
      // success the panel takes over the list that the storage function returns, not the one it
      // passed in.
      this.servers = saveMcpServers(servers, this.hooks.secrets);
    } catch (error) {
      return `Couldn't save the change: ${errorMessageOr(error, 'the storage refused it')}`;
    }
    this.refusal = null;
    this.hooks.onChange();
    return null;
  }

  /**
   * Goes by the vault record and not by the word "obsidian": a custom server of that name belongs
   * to the server card.
   */
  private cardOf(name: string): Card {
    return this.servers.find(isVault)?.name === name ? 'obsidian' : 'servers';
  }

  /**
   * A null refusal clears nothing here, because commit() has already done so. "vault" is the
   * control name shared by Install, Change vault and Choose folder, so after Disconnect the focus
   * can move to Install.
   */
  private showOutcome(card: Card, refusal: string | null): void {
    if (refusal) this.refusal = { card, text: refusal };
    this.render(card === 'obsidian' ? 'vault' : 'add');
  }

  update(name: string, patch: { enabled?: boolean; read_only?: boolean }): void {
    const servers = this.servers.map((server) => (server.name === name ? { ...server, ...patch } : server));
    this.showOutcome(this.cardOf(name), this.commit(servers));
  }

  remove(name: string): void {
    // Has to be looked up before the commit: once the vault is out of the list, its name would
    // lead to the server card.
    const card = this.cardOf(name);
    this.tests.forget(name);
    this.showOutcome(card, this.commit(this.servers.filter((server) => server.name !== name)));
  }

  // ---- the editor

  startEdit(subject: EditSubject): void {
    // Opening another editor would throw away the typed text, so the request is refused and the
    // card with the open editor is scrolled into view.
    if (isEdited(this.editing?.element)) {
      this.showOutcome('servers', 'Another server is being edited. Finish that one first.');
      this.serverCard.container.scrollIntoView({ block: 'start' });
    } else this.openEditor(subject);
  }

  private createEditor(subject: EditSubject, written?: Partial<ServerDraft>): ServerEditor {
    const { original, preset } = subject;
    // The data-control name of the button that led here, for example "edit:notes", "preset:figma"
    // or "add". That button is gone while the editor is open, and cancelling brings the focus back
    // to it.
    const opener = original ? `edit:${original.name}` : preset ? `preset:${preset.id}` : 'add';
    const actions: EditorActions = {
      save: (incoming) => this.saveEdit(incoming, original?.name),
      cancel: () => this.closeEditor(opener),
      remove: (name) => {
        // The editor goes first, so that the render inside remove() no longer draws it. If the
        // removal can't be stored, the server's ordinary row comes back together with the refusal.
        this.endEdit();
        this.remove(name);
      },
      // Skips the check in startEdit(): the open editor itself asks to be replaced, along with its
      // draft.
      startFrom: (other) => this.openEditor({ preset: other }),
    };
    const editor = new ServerEditor(subject, this.hooks.secrets.persistent, actions, written);
    this.halfWritten.follow(editor.element, () => editor.describe());
    return editor;
  }

  private takeUpHalfWritten(): ServerEditor | null {
    const stored = this.halfWritten.read();
    if (!stored) return null;
    // A draft whose server has since gone finds no original and is taken up as a new server, with
    // its typed texts kept.
    const original = this.servers.find(
      (server): server is CustomServer => !isVault(server) && server.name === stored.original,
    );
    const preset = MCP_PRESETS.find(({ id }) => id === stored.preset);
    return this.createEditor({ original, preset }, readTypedTexts(stored));
  }

  private openEditor(subject: EditSubject): void {
    // Any stored draft is dropped here, so callers must have settled what happens to unsaved text.
    this.halfWritten.forget();
    this.editing = this.createEditor(subject);
    this.refusal = null;
    this.render();
    // Only after render() is the editor in the document and able to take the focus.
    this.editing.focus();
  }

  /**
   * Doesn't redraw; each caller renders afterwards.
   */
  private endEdit(): void {
    this.editing = null;
    this.halfWritten.forget();
  }

  private closeEditor(nextControl: string): void {
    this.endEdit();
    this.refusal = null;
    this.render(nextControl);
  }

  /**
   * A refusal is returned to the editor, which stays open with its text, instead of being shown on
   * the card. The original is the name at opening, so a renamed server can still be found in the
   * list.
   */
  private saveEdit(incoming: McpServer[], original: string | undefined): string | null {
    const next = withServers(this.servers, incoming, original);
    const refusal = 'error' in next ? next.error : this.commit(next.servers);
    if (refusal) return refusal;
    // The focus goes to the saved server's Edit button, because the opener may no longer exist:
    // once "figma" is in the list, its preset row is left out.
    this.closeEditor(`edit:${incoming[0]?.name}`);
    // The old result belonged to the former settings, and after a rename to a former name. It is
    // dropped before the new test starts, as both may have the same name.
    if (original) this.tests.forget(original);
    this.tests.start(...incoming);
    return null;
  }

  // ---- Obsidian

  private async lookUp(): Promise<VaultLookUp> {
    this.obsidianApp = await lookUpVaults(this.hooks);
    return this.obsidianApp;
  }

  /**
   * Connects the first vault found without asking. If there is none, a supported helper leads on
   * to the folder dialog, while an unsupported one leaves the "Update required" text that render()
   * has drawn.
   */
  async install(): Promise<void> {
    this.installing = true;
    this.render();
    const { helperSupported, vaults } = await this.lookUp();
    this.installing = false;
    this.render();
    if (vaults[0]) this.connect(vaults[0].path);
    else if (helperSupported) await this.chooseFolder();
  }

  /**
   * An empty result is still a truthy array, so the picker stays open and says "No vaults found".
   * Only null closes it.
   */
  async changeVault(): Promise<void> {
    this.vaults = 'loading';
    this.render();
    const { vaults } = await this.lookUp();
    // The list stays away if the user has closed the picker meanwhile.
    this.vaults &&= vaults;
    this.render();
  }

  closePicker(): void {
    this.vaults = null;
    this.render('vault');
  }

  async chooseFolder(): Promise<void> {
    const folder = await this.hooks.selectDirectory();
    // Without a folder nothing changes, and an open picker stays open.
    if (folder) this.connect(folder);
  }

  /**
   * The picker closes whether or not the vault could be stored. All fields are settled before
   * showOutcome() renders once, and only a stored vault is tested.
   */
  connect(path: string): void {
    const next = withVault(this.servers, path);
    const refusal = 'error' in next ? next.error : this.commit(next.servers);
    this.vaults = null;
    // A vault takes the place of a server that has its name.
    if (!refusal && this.editing?.subject.original?.name === OBSIDIAN_PRESET) this.endEdit();
    this.showOutcome('obsidian', refusal);
    const vault = this.servers.find(isVault);
    if (vault && !refusal) this.tests.start(vault);
  }
}
