/**
 * Two choices belong to an account and follow the user from one machine to the next: automatic playtests and the route.
 * What comes in, from edge or user, goes to its own account, whichever is on screen. A switch waits in the account's list
 * until the edge holds it.
 */
import { type AccountChange, addChange, hasLapsed } from '../core/account-changes.ts';
import type { AccountChoices } from '../core/accounts.ts';
import type { EdgeSource } from '../core/contracts/settings.ts';
import type { Hub } from '../core/hub.ts';
import { isRecord } from '../core/outside-values.ts';
import { type AccountBalanceCounter, edgeUrlForApiKey, fetchAccount } from './account-balance.ts';
import { getAccountPayloadManagedMode, MANAGED } from './balance.ts';

/** Waits without limit. */
const DEFAULT_SETTINGS_LOAD_TIMEOUT_MS = 0;
/** A write that takes longer has failed: the next one waits for it. */
const WRITE_TIMEOUT_MS = 30_000;

export interface LoadOptions {
  /** 0 waits without limit. */
  timeoutMs?: number;
  refreshManagedCredits?: boolean;
}

type Values = Readonly<Record<string, unknown>>;

/** The settings of an edge answer, under their newer or their older name. */
function valuesOf(payload: unknown): Values | null {
  if (!isRecord(payload)) return null;
  const values = payload.settingsValues ?? payload.settings;
  return isRecord(values) ? values : null;
}

export class AccountSync {
  /** What the edge is known to hold. */
  private confirmedAutoPlaytestValue: boolean | null = null;
  private isSending = false;

  constructor(
    private readonly hub: Hub,
    private readonly balance: AccountBalanceCounter,
    private readonly key: string,
  ) {}

  private get choices() {
    return this.hub.accounts.choicesOf(this.key);
  }

  private get unsaved() {
    return this.hub.accounts.unsavedChangesOf(this.key);
  }

  private get isOnScreen(): boolean {
    return this.hub.accounts.isOnScreen(this.key);
  }

  // ---- what the edge tells

  /** Leaves out what is older than the user's switches. */
  apply(values: Values, source: EdgeSource, isOlder = this.unsaved.length > 0): void {
    const { autoPlaytest, use_quorvex_credits: route } = values;
    if (typeof route === 'boolean') {
      if (this.hub.accounts.shouldPreserveLocalAiModeChoice(this.key, route)) {
        console.log(
          `Ignoring stale use_quorvex_credits=${route} from ${source}; preserving recent user AI mode choice.`,
        );
        // Values from before a switch of the route also lack its turning off of Auto Playtest.
        return;
      }
      this.applyUseQuorvexCreditsSetting(route, source);
    }
    if (typeof autoPlaytest === 'boolean' && !isOlder) this.applyAutoPlaytestSetting(autoPlaytest, source);
  }

  private applyAutoPlaytestSetting(value: boolean, source: EdgeSource): void {
    const { hub, choices } = this;
    const managed = choices?.useQuorvexCredits === true;
    const provider = hub.modelProvider ?? '';
    const isWanted = choices?.hasChosenAutoPlaytest || hub.getDefaultAutoPlaytestForMode(managed, provider);
    if (source === 'edge_load' && value && !isWanted) {
      // The edge's own default, not a choice of the user.
      if (this.isOnScreen) hub.applyDefaultAutoPlaytestForMode(managed, provider);
      return;
    }
    this.confirmedAutoPlaytestValue = value;
    // What the edge tells by itself, the user has switched elsewhere.
    hub.accounts.change(this.key, {
      autoPlaytest: value,
      ...(source === 'edge_ws' && { hasChosenAutoPlaytest: true }),
    });
    if (this.isOnScreen) hub.syncComposerFooterControls();
    console.log(`Applied autoPlaytest from ${source}:`, value);
  }

  private applyUseQuorvexCreditsSetting(value: boolean, source: EdgeSource): void {
    const before = this.choices;
    this.hub.accounts.change(this.key, { useQuorvexCredits: value });
    if (this.isOnScreen) {
      // The same answer again changes no model: while somebody signs in to a provider, the edge is asked repeatedly.
      if (before?.useQuorvexCredits !== value) this.showRoute(before);
      this.showBalanceOfRoute(value);
    }
    console.log(`Applied use_quorvex_credits from ${source}:`, value);
  }

  /** Model and lists follow the route. */
  private showRoute(before: Readonly<AccountChoices> | null): void {
    const { hub } = this;
    // What the open chat runs on could not be worked out until now.
    if (!before) hub.chatManager.takeOverSelection();
    else if (!before.useQuorvexCredits) hub.applyQuorvexCreditsDefaultModel({ updateActiveChat: true });
    hub.refreshReasoningOptions();
    hub.refreshModelOptions().catch((error: unknown) => {
      console.warn('Failed to refresh models after use_quorvex_credits changed:', error);
    });
  }

  private showBalanceOfRoute(managed: boolean): void {
    const { hub, balance } = this;
    if (!managed && hub.accountCreditsBalance?.type === MANAGED) balance.clearBalance();
    const latest = hub.latestAccountBalancePayload;
    const stated = getAccountPayloadManagedMode(latest);
    if (latest && (stated === null || stated === managed)) balance.applyAccountBalancePayload(latest);
    else balance.updateActionsDisplay();
    void balance.refreshActions();
  }

  /** Never rejects: the last known choices stay in force. */
  async load({
    timeoutMs = DEFAULT_SETTINGS_LOAD_TIMEOUT_MS,
    refreshManagedCredits = true,
  }: LoadOptions = {}): Promise<void> {
    const { hub, key, balance } = this;
    const hasLimit = Number.isFinite(timeoutMs) && timeoutMs > 0;
    const signal = hasLimit ? AbortSignal.timeout(timeoutMs) : undefined;
    void this.sendUnsaved();
    const unsavedBefore = this.unsaved;
    try {
      const payload = await fetchAccount(`${edgeUrlForApiKey(hub, key)}/settings`, key, signal);
      if (payload === null) return;
      const values = valuesOf(payload);
      if (values) {
        // The edge may have answered before a switch reached it, and that one may be saved by now.
        const isOlder = unsavedBefore.length > 0 || this.unsaved !== unsavedBefore;
        this.apply(values, 'edge_load', isOlder);
        console.log('Loaded settings from edge: autoPlaytest =', this.choices?.autoPlaytest);
      }
      // An account without settings has its mode at least, and a new one has neither.
      if (!this.choices)
        this.applyUseQuorvexCreditsSetting(getAccountPayloadManagedMode(payload) ?? false, 'edge_load');
      if (!this.isOnScreen) return;
      if (!balance.applyAccountBalancePayload(payload)) hub.applyPendingQuorvexCreditsDefaultMigration();
      if (refreshManagedCredits && this.choices?.useQuorvexCredits) await balance.refreshManagedAiCredits();
    } catch (error) {
      if (signal?.aborted) console.warn(`Timed out loading settings from edge after ${timeoutMs}ms`);
      else console.warn('Failed to load settings from edge:', error);
    }
  }

  // ---- what the user has switched

  /** The value in force, which the user has just set. */
  saveAutoPlaytest(): void {
    const autoPlaytest = this.choices?.autoPlaytest ?? this.hub.autoPlaytest;
    // A switch: before it, the edge held the other value.
    this.confirmedAutoPlaytestValue ??= !autoPlaytest;
    this.save({ autoPlaytest, madeAt: Date.now() });
  }

  saveRoute(managed: boolean): void {
    this.showBalanceOfRoute(managed);
    this.save({ useQuorvexCredits: managed, autoPlaytest: false, madeAt: Date.now() });
  }

  private save(change: AccountChange): void {
    this.hub.accounts.setUnsavedChanges(this.key, addChange(this.unsaved, change));
    void this.sendUnsaved();
  }

  private drop(change: AccountChange): void {
    const others = this.unsaved.filter((waiting) => waiting !== change);
    this.hub.accounts.setUnsavedChanges(this.key, others);
  }

  /** One after another. A switch of the route that fails stays, with all after it, until the next load, switch or turn. */
  async sendUnsaved(): Promise<void> {
    if (this.isSending) return;
    this.isSending = true;
    try {
      for (let next = this.unsaved[0]; next; next = this.unsaved[0]) {
        if (hasLapsed(next, Date.now())) this.drop(next);
        else await this.send(next);
        if (this.unsaved[0] === next) break;
      }
    } finally {
      this.isSending = false;
    }
  }

  private async send(change: AccountChange): Promise<void> {
    const { useQuorvexCredits: managed, autoPlaytest } = change;
    const isRoute = managed !== undefined;
    const name = isRoute ? 'use_quorvex_credits' : 'autoPlaytest';
    const value = managed ?? autoPlaytest;
    try {
      const values = await this.put(isRoute ? { [name]: value, autoPlaytest } : { key: name, value });
      // The edge may answer with what it held before. Then nobody knows whether it holds the switch now.
      if (isRoute && values?.[name] === !managed)
        throw new Error(
          'Ignoring stale use_quorvex_credits sync response; preserving local managed credits mode.',
        );
      this.confirmedAutoPlaytestValue = autoPlaytest;
      // An answer from before the write may come only now.
      if (isRoute && this.unsaved.includes(change))
        this.hub.accounts.recordAiModeUserChoice(this.key, managed);
      this.drop(change);
      if (values) this.apply(values, 'edge_write_response');
      console.log(`Settings synced to edge: ${name} =`, value);
    } catch (error) {
      if (!this.unsaved.includes(change)) {
        console.warn(`Failed to sync stale ${name} value; retrying latest selection:`, error);
        return;
      }
      console.error(`Failed to sync ${isRoute ? name : 'settings'} to edge:`, error);
      if (!isRoute) this.revertAutoPlaytest(change);
    }
  }

  private revertAutoPlaytest(change: AccountChange): void {
    const { hub, key } = this;
    this.drop(change);
    const autoPlaytest = this.confirmedAutoPlaytestValue ?? !change.autoPlaytest;
    hub.accounts.change(key, { autoPlaytest, hasChosenAutoPlaytest: true });
    if (this.isOnScreen) hub.syncComposerFooterControls();
  }

  /** The values that the edge holds now, when it tells them. */
  private async put(change: object): Promise<Values | null> {
    const response = await fetch(`${edgeUrlForApiKey(this.hub, this.key)}/settings`, {
      method: 'PUT',
      headers: {
        Authorization: `Bearer ${this.key}`,
        'Content-Type': 'application/json',
        'Cache-Control': 'no-cache',
      },
      body: JSON.stringify(change),
      signal: AbortSignal.timeout(WRITE_TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`Edge settings update failed (${response.status})`);
    return valuesOf(await response.json());
  }
}
