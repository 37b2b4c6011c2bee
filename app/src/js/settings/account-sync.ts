/**
 * Two choices belong to the account and follow the user from one machine to the next: automatic playtests and the route.
 * Every incoming value goes through `applySettingsValues`, where its source decides how far it counts.
 */
import {
  confirmAiModeUserChoice,
  holdAiModeUserChoiceUntilSaved,
} from '../composer/selection/ai-mode-choice.ts';
import type { AccountSettingsValues } from '../core/contracts/settings.ts';
import type { Hub } from '../core/hub.ts';
import { isRecord } from '../core/outside-values.ts';
import { KEYS, set } from '../core/storage.ts';
import { type AccountBalanceCounter, edgeUrlForApiKey, fetchAccount, setRoute } from './account-balance.ts';
import { getAccountPayloadManagedMode, MANAGED } from './balance.ts';
import { LatestValueWriter } from './latest-value-writer.ts';

/** Waits without limit. */
const DEFAULT_SETTINGS_LOAD_TIMEOUT_MS = 0;

export interface LoadOptions {
  /** 0 waits without limit. */
  timeoutMs?: number;
  refreshManagedCredits?: boolean;
}

/** A switch of the user. It belongs to the account in force at that moment, and to no other. */
interface Choice {
  value: boolean;
  apiKey: string;
  /** Its place among the user's switches. */
  number: number;
}

/** The settings of an edge answer, under their newer or their older name. */
function valuesOf(payload: unknown): Readonly<Record<string, unknown>> | null {
  if (!isRecord(payload)) return null;
  const values = payload.settingsValues ?? payload.settings;
  return isRecord(values) ? values : null;
}

export class AccountSync {
  /** What the edge is known to hold. */
  private _confirmedAutoPlaytestValue: boolean;
  /** Counts the user's switches, the route's too: each sets Auto Playtest, and no earlier request may undo that. */
  private autoPlaytestChoices = 0;
  private readonly autoPlaytestWriter = new LatestValueWriter<Choice>((choice) =>
    this.writeAutoPlaytest(choice),
  );
  private readonly routeWriter = new LatestValueWriter<Choice>((choice, hasNewer) =>
    this.writeRoute(choice, hasNewer),
  );

  constructor(
    private readonly hub: Hub,
    private readonly balance: AccountBalanceCounter,
  ) {
    this._confirmedAutoPlaytestValue = hub.autoPlaytest;
  }

  private isInForce(apiKey: string): boolean {
    return this.hub.getEffectiveApiKey() === apiKey;
  }

  /** Without Auto Playtest, unless the switch of this number is still the latest. */
  private stillValid<Values extends { autoPlaytest?: unknown }>(values: Values, number: number | null) {
    const { autoPlaytest, ...others } = values;
    return number === this.autoPlaytestChoices ? values : others;
  }

  // ---- applying

  applySettingsValues(values: unknown, source = 'edge'): void {
    if (!isRecord(values)) return;
    const { hub } = this;
    const { autoPlaytest, use_quorvex_credits: route } = values;
    const managed = Object.hasOwn(values, 'use_quorvex_credits') ? route === true : hub.useQuorvexCredits;
    this.applyUseQuorvexCreditsSetting(route, source);
    if (source === 'edge_load' && autoPlaytest === true && !this.wantsAutoPlaytest(managed)) {
      // The edge's own default, not a choice of the user.
      hub.applyDefaultAutoPlaytestForMode(managed, hub.modelProvider ?? '');
      return;
    }
    this.applyAutoPlaytestSetting(autoPlaytest, source);
  }

  private wantsAutoPlaytest(managed: boolean): boolean {
    const { hub } = this;
    return (
      hub.hasExplicitAutoPlaytestPreference() ||
      hub.getDefaultAutoPlaytestForMode(managed, hub.modelProvider ?? '')
    );
  }

  applyAutoPlaytestSetting(value: unknown, source = 'edge'): void {
    if (typeof value !== 'boolean') return;
    const { hub } = this;
    if (source.startsWith('edge')) this._confirmedAutoPlaytestValue = value;
    if (source === 'ui_optimistic' || source === 'ui_revert') {
      hub.hasAutoPlaytestPreference = true;
      set(KEYS.autoPlaytestUserSet, true);
    }
    hub.autoPlaytest = value;
    set(KEYS.autoPlaytest, value);
    hub.syncComposerFooterControls();
    console.log(`Applied autoPlaytest from ${source}:`, value);
  }

  applyUseQuorvexCreditsSetting(value: unknown, source = 'edge'): void {
    if (typeof value !== 'boolean') return;
    const { hub } = this;
    if (hub.shouldPreserveLocalAiModeChoice(source, value)) {
      console.log(
        `Ignoring stale use_quorvex_credits=${value} from ${source}; preserving recent user AI mode choice.`,
      );
      return;
    }
    if (source === 'edge_load' || source === 'edge_ws') confirmAiModeUserChoice(value);
    setRoute(hub, value);
    this.showBalanceOfRoute(value);
    console.log(`Applied use_quorvex_credits from ${source}:`, value);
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

  // ---- loading

  /** Never rejects: the local values stay in force. */
  async loadFromEdge({
    timeoutMs = DEFAULT_SETTINGS_LOAD_TIMEOUT_MS,
    refreshManagedCredits = true,
  }: LoadOptions = {}): Promise<void> {
    const { hub } = this;
    this.balance.forgetPreviousAccount();
    const apiKey = hub.getEffectiveApiKey();
    if (!apiKey) return;
    const hasLimit = Number.isFinite(timeoutMs) && timeoutMs > 0;
    const signal = hasLimit ? AbortSignal.timeout(timeoutMs) : undefined;
    // The edge may answer before it has a switch that is still on its way.
    const isWriting = this.autoPlaytestWriter.isWriting || this.routeWriter.isWriting;
    const choicesBefore = isWriting ? null : this.autoPlaytestChoices;
    try {
      const payload = await fetchAccount(`${edgeUrlForApiKey(hub, apiKey)}/settings`, apiKey, signal);
      if (payload === null || !this.isInForce(apiKey)) return;
      const values = valuesOf(payload);
      if (values) {
        // Values from before a switch of the route also lack its turning off of Auto Playtest.
        const route = values.use_quorvex_credits;
        const isBehind =
          typeof route === 'boolean' && hub.shouldPreserveLocalAiModeChoice('edge_load', route);
        this.applySettingsValues(this.stillValid(values, isBehind ? null : choicesBefore), 'edge_load');
        console.log('Loaded settings from edge: autoPlaytest =', hub.autoPlaytest);
      }
      if (!this.balance.applyAccountBalancePayload(payload)) hub.applyPendingQuorvexCreditsDefaultMigration();
      if (refreshManagedCredits && hub.useQuorvexCredits) await this.balance.refreshManagedAiCredits();
    } catch (error) {
      if (signal?.aborted) console.warn(`Timed out loading settings from edge after ${timeoutMs}ms`);
      else console.warn('Failed to load settings from edge:', error);
    }
  }

  // ---- writing

  syncAutoPlaytestToEdge(): void {
    const number = ++this.autoPlaytestChoices;
    const apiKey = this.hub.getEffectiveApiKey();
    if (apiKey) void this.autoPlaytestWriter.push({ value: this.hub.autoPlaytest, apiKey, number });
  }

  syncUseQuorvexCreditsToEdge(value: boolean): void {
    const number = ++this.autoPlaytestChoices;
    const apiKey = this.hub.getEffectiveApiKey();
    if (!apiKey) return;
    holdAiModeUserChoiceUntilSaved(value);
    void this.routeWriter.push({ value, apiKey, number });
  }

  /** The values that the edge holds now, when it tells them. */
  private async putSettings(
    apiKey: string,
    change: object,
  ): Promise<Readonly<Record<string, unknown>> | null> {
    const response = await fetch(`${edgeUrlForApiKey(this.hub, apiKey)}/settings`, {
      method: 'PUT',
      headers: {
        Authorization: `Bearer ${apiKey}`,
        'Content-Type': 'application/json',
        'Cache-Control': 'no-cache',
      },
      body: JSON.stringify(change),
    });
    if (!response.ok) throw new Error(`Edge settings update failed (${response.status})`);
    return valuesOf(await response.json());
  }

  private async writeAutoPlaytest({ value, apiKey, number }: Choice): Promise<void> {
    const hasNewer = () => number !== this.autoPlaytestChoices;
    if (!this.isInForce(apiKey) || hasNewer()) return;
    this.applySettingsValues({ autoPlaytest: value }, 'ui_optimistic');
    try {
      const values = await this.putSettings(apiKey, { key: 'autoPlaytest', value });
      if (!this.isInForce(apiKey)) return;
      const confirmed = values ? values.autoPlaytest : value;
      if (typeof confirmed === 'boolean') this._confirmedAutoPlaytestValue = confirmed;
      const isCurrent = !hasNewer() && this.hub.autoPlaytest === value;
      if (values && isCurrent) this.applySettingsValues(values, 'edge_write_response');
      console.log('Settings synced to edge: autoPlaytest =', value);
    } catch (error) {
      if (hasNewer()) {
        console.warn('Failed to sync stale autoPlaytest value; retrying latest selection:', error);
        return;
      }
      if (this.isInForce(apiKey))
        this.applySettingsValues({ autoPlaytest: this._confirmedAutoPlaytestValue }, 'ui_revert');
      console.error('Failed to sync settings to edge:', error);
    }
  }

  /** A change of route turns automatic playtests off, here and at the edge. */
  private async writeRoute({ value, apiKey, number }: Choice, hasNewer: () => boolean): Promise<void> {
    if (!this.isInForce(apiKey)) return;
    const change: AccountSettingsValues = { use_quorvex_credits: value, autoPlaytest: false };
    const apply = (values: { autoPlaytest?: unknown }, source: string) =>
      this.applySettingsValues(this.stillValid(values, number), source);
    apply(change, 'ui_optimistic');
    try {
      let values = await this.putSettings(apiKey, this.stillValid(change, number));
      if (!this.isInForce(apiKey)) return;
      if (typeof values?.use_quorvex_credits === 'boolean' && values.use_quorvex_credits !== value) {
        console.log(
          'Ignoring stale use_quorvex_credits sync response; preserving local managed credits mode.',
        );
        values = { ...values, ...change };
      } else if (!hasNewer()) {
        confirmAiModeUserChoice(value);
      }
      const isCurrent = !hasNewer() && this.hub.useQuorvexCredits === value;
      if (values && isCurrent) apply(values, 'edge_write_response');
      console.log('Settings synced to edge: use_quorvex_credits =', value);
    } catch (error) {
      if (hasNewer()) {
        console.warn('Failed to sync stale use_quorvex_credits value; retrying latest selection:', error);
        return;
      }
      if (this.isInForce(apiKey)) apply(change, 'ui_preserve');
      console.error('Failed to sync use_quorvex_credits to edge:', error);
    }
  }
}
