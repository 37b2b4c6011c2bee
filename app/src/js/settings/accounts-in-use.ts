import { accountOnScreen } from '../core/accounts.ts';
import type { EdgeSource } from '../core/contracts/settings.ts';
import type { Hub } from '../core/hub.ts';
import { isRecord } from '../core/outside-values.ts';
import { withTimeout } from '../core/with-timeout.ts';
import { validateApiKeyAtStartup } from '../setup/sign-in/api-validation.ts';
import type { AccountBalanceCounter } from './account-balance.ts';
import { AccountSync, type LoadOptions } from './account-sync.ts';

/** A prompt waits this long for the choices of an account that was never seen. */
const CHOICES_WAIT_MS = 600;

/** The accounts of this session, each with its own connection to the edge, and the one that is on screen. */
export class AccountsInUse {
  private readonly accounts = new Map<string, AccountSync>();

  constructor(
    private readonly hub: Hub,
    private readonly balance: AccountBalanceCounter,
  ) {
    const follow = () => this.show();
    hub.store.subscribe('activeChatId', follow);
    hub.store.subscribe('activeProjectId', follow);
    hub.store.subscribe('projects', follow);
    addEventListener('online', () => void this.load());
  }

  /**
   * Gives composer and counter to the account of this key: the open chat's, and without one the active project's. Does
   * nothing while they have it, so it may be called whenever that could have changed.
   */
  show(key = accountOnScreen(this.hub).key): void {
    const { hub, balance } = this;
    if (!hub.accounts.show(key)) return;
    balance.forgetAccount();
    hub.refreshReasoningOptions();
    hub.refreshModelOptions().catch((error: unknown) => {
      console.warn('Failed to refresh models after a change of account:', error);
    });
    if (!key) return;
    void this.of(key).load();
    void validateApiKeyAtStartup(key);
  }

  async load(options?: LoadOptions): Promise<void> {
    const { key } = accountOnScreen(this.hub);
    if (key) await this.of(key).load(options);
  }

  apply(values: unknown, source: EdgeSource, key = accountOnScreen(this.hub).key): void {
    if (isRecord(values)) this.of(key).apply(values, source);
  }

  /** Writes what the user has just chosen in the composer. */
  saveAutoPlaytest(): void {
    const { key } = accountOnScreen(this.hub);
    if (key) this.of(key).saveAutoPlaytest();
  }

  saveRoute(managed: boolean): void {
    const { key } = accountOnScreen(this.hub);
    if (key) this.of(key).saveRoute(managed);
  }

  /** What the edge has refused may go through by now. */
  sendUnsaved(): void {
    const { key } = accountOnScreen(this.hub);
    if (key) void this.of(key).sendUnsaved();
  }

  async learnChoices(key: string): Promise<void> {
    await withTimeout(this.of(key).load({ refreshManagedCredits: false }), CHOICES_WAIT_MS);
  }

  private of(key: string): AccountSync {
    const known = this.accounts.get(key) ?? new AccountSync(this.hub, this.balance, key);
    this.accounts.set(key, known);
    return known;
  }
}
