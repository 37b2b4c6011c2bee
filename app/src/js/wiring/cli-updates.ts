/** The two "Check for Updates" buttons of the system tools, each with its own status below it. */

import type { SetupResult, UpdateStatus } from '../core/contracts/setup.ts';
import { errorMessageOr } from '../core/errors.ts';
import { readEvents } from '../core/event-stream.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import { DEFAULT_LOCAL_SERVER_BASE } from '../core/urls.ts';
import { localApiFetch } from '../link/local-api-auth.ts';
import { findById, setDisabled } from '../ui/dom.ts';
import { hushCount } from '../ui/speak.ts';

const MAX_STATUS_LENGTH = 8000;
/** An update that takes longer says how long. */
const SHOWN_ELAPSED_SECONDS = 5;

type Look = 'plain' | 'success' | 'error';

/** A button, the status area below it, and what the button shows at rest. */
class UpdateRow {
  private readonly defaultButtonHTML: readonly ChildNode[];

  constructor(
    private readonly button: HTMLButtonElement,
    private readonly statusEl: HTMLElement | null,
    private readonly statusTextEl: HTMLElement | null,
    private readonly spinnerEl: HTMLElement | null,
  ) {
    this.defaultButtonHTML = [...button.childNodes];
  }

  static find(tool: 'claude' | 'codex'): UpdateRow | null {
    const button = findById(`btn-upgrade-${tool}`, HTMLButtonElement);
    const part = (name: 'status' | 'status-text' | 'spinner') => findById(`upgrade-${tool}-${name}`);
    return button && new UpdateRow(button, part('status'), part('status-text'), part('spinner'));
  }

  onClick(run: (row: UpdateRow) => Promise<unknown>): void {
    this.button.addEventListener('click', () => void run(this));
  }

  begin(label: string, text = ''): void {
    setDisabled(this.button, true);
    this.button.replaceChildren(label);
    this.show(text);
    this.spinnerEl?.classList.remove('hidden');
  }

  show(text: string, look: Look = 'plain'): void {
    if (this.statusTextEl) hushCount(this.statusTextEl, text);
    this.statusTextEl?.replaceChildren(text);
    this.setLook(look);
  }

  append(line: string, look: Look = 'plain'): void {
    if (!line) return;
    const before = this.statusTextEl?.textContent;
    const text = before ? `${before}\n${line}` : line;
    const isTooLong = text.length > MAX_STATUS_LENGTH;
    this.show(isTooLong ? `${text.slice(-MAX_STATUS_LENGTH)}\n...[truncated]` : text, look);
  }

  setLook(look: Look): void {
    if (this.statusEl)
      this.statusEl.className = look === 'plain' ? 'upgrade-status' : `upgrade-status ${look}`;
  }

  end(): void {
    this.spinnerEl?.classList.add('hidden');
    if (!this.statusTextEl?.textContent?.trim()) this.statusEl?.classList.add('hidden');
    setDisabled(this.button, false);
    this.button.replaceChildren(...this.defaultButtonHTML);
  }
}

export function wireCliUpdates(hub: Hub): void {
  UpdateRow.find('claude')?.onClick(upgradeClaude);
  UpdateRow.find('codex')?.onClick((row) => runCodexCliSettingsUpdate(hub, row));
}

// ---- Codex

const VERSION_PENDING = 'Installed version: verifying with the updater';

function progressLine({ message, elapsedMs }: Partial<UpdateStatus>): string {
  const seconds = Math.floor((elapsedMs ?? 0) / 1000);
  return seconds >= SHOWN_ELAPSED_SECONDS ? `${message} (${seconds}s elapsed)` : `${message}`;
}

/** Never rejects. */
export async function runCodexCliSettingsUpdate(hub: Hub, row: UpdateRow): Promise<SetupResult> {
  row.begin('Updating...', `${VERSION_PENDING}\nContacting the local Codex updater...`);
  try {
    const result = await hub.setupFlow.updateCodexCliViaHelperOrShell({
      onStatus: (status) => {
        if (status.message) row.show(`${VERSION_PENDING}\n${progressLine(status)}`);
      },
    });
    if (!result.success) throw new Error(result.error);
    const version = result.version || (await installedCodexVersion());
    const versionLine = version ? `Updated version: ${version}` : 'Updated version metadata is unavailable';
    row.show([VERSION_PENDING, versionLine, 'Codex CLI updated successfully.'].join('\n'), 'success');
    return result;
  } catch (error) {
    const message = errorMessageOr(error, 'Failed to update Codex CLI');
    row.show(`${VERSION_PENDING}\n${message}`, 'error');
    return { success: false, error: message };
  } finally {
    row.end();
  }
}

async function installedCodexVersion(): Promise<string | null | undefined> {
  try {
    return (await shellBridge()?.getCodexCliStatus?.())?.version;
  } catch {
    // The update itself has worked; only its version stays unknown.
    return null;
  }
}

// ---- Claude Code

async function upgradeClaude(row: UpdateRow): Promise<void> {
  row.begin('Checking...');
  try {
    const response = await localApiFetch(`${DEFAULT_LOCAL_SERVER_BASE}/upgrade-claude`, {
      method: 'POST',
      headers: { Accept: 'text/event-stream' },
    });
    await showUpgrade(response, row);
  } catch (error) {
    console.warn('[SETTINGS] The Claude CLI update broke off:', error);
    row.show('Failed to reach local server', 'error');
  } finally {
    row.end();
  }
}

async function showUpgrade({ ok, status, body }: Response, row: UpdateRow): Promise<void> {
  let heard = false;
  let sawError = false;
  let sawDone = false;
  for await (const { type, data } of body ? readEvents(body) : []) {
    if (!data) continue;
    heard = true;
    if (type === 'done') {
      sawDone = true;
      row.setLook(data.trim() === 'success' && !sawError ? 'success' : 'error');
      continue;
    }
    if (type === 'error') sawError = true;
    row.append(data, sawError ? 'error' : 'plain');
  }
  if (!heard && !ok) row.append(`Request failed (${status})`, 'error');
  else if (!sawDone && !sawError) row.setLook(ok ? 'success' : 'error');
}
