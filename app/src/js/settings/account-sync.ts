/**
 * Two choices belong to an account and follow the user from one machine to the next: automatic playtests and the route.
 * What comes in, from edge or user, goes to its own account, whichever is on screen. Its source decides how far it counts.
 */
import { chooseRouteNow, isOlderThanChoice } from '../composer/selection/ai-mode-choice.ts';
import type { AccountSettingsValues } from '../core/contracts/settings.ts';
import type { Hub } from '../core/hub.ts';
import { isRecord } from '../core/outside-values.ts';
import { type AccountBalanceCounter, edgeUrlForApiKey, fetchAccount, showRoute } from './account-balance.ts';
import { getAccountPayloadManagedMode, MANAGED } from './balance.ts';
import { LatestValueWriter } from './latest-value-writer.ts';

/** Waits without limit. */
const DEFAULT_SETTINGS_LOAD_TIMEOUT_MS = 0;
/** A write that takes longer has failed: the next one waits for it. */
const WRITE_TIMEOUT_MS = 30_000;

export interface LoadOptions {
  /** 0 waits without limit. */
  timeoutMs?: number;
  refreshManagedCredits?: boolean;
}

/** A switch of the user. */
interface Choice {
  value: boolean;
  /** The choice's place among the user's switches; null for a route that leaves Auto Playtest as it is. */
  number: number | null;
}

/** The settings of an edge answer, under their newer or their older name. */
function valuesOf(payload: unknown): Readonly<Record<string, unknown>> | null {
  if (!isRecord(payload)) return null;
  const values = payload.settingsValues ?? payload.settings;
  return isRecord(values) ? values : null;
}

export class AccountSync {
  /** What the edge is known to hold. */
  private confirmedAutoPlaytest: boolean | null = null;
  /** Counts the user's switches, the route's too: each sets Auto Playtest, and no earlier request may undo that. */
  private autoPlaytestChoices = 0;
  private lastWrite: Promise<unknown> = Promise.resolve();
  private readonly autoPlaytestWriter = new LatestValueWriter<Choice>((choice) =>
    this.writeAutoPlaytest(choice),
  );
  private readonly routeWriter = new LatestValueWriter<Choice>((choice, hasNewer) =>
    this.writeRoute(choice, hasNewer),
  );

  constructor(
    private readonly hub: Hub,
    private readonly balance: AccountBalanceCounter,
    private readonly key: string,
  ) {}

  private get choices() {
    return this.hub.accounts.choicesOf(this.key);
  }

  private get isOnScreen(): boolean {
    return this.hub.accounts.isOnScreen(this.key);
  }

  /** Leaves Auto Playtest out, unless the switch of this number is still the latest. */
  private stillValid<Values extends { autoPlaytest?: unknown }>(values: Values, number: number | null) {
    const { autoPlaytest, ...others } = values;
    return number === this.autoPlaytestChoices ? values : others;
  }

  // ---- applying

  apply(values: Readonly<Record<string, unknown>>, source: string): void {
    const { autoPlaytest, use_quorvex_credits: route } = values;
    this.applyRoute(route, source);
    const managed = typeof route === 'boolean' ? route : this.choices?.useQuorvexCredits === true;
    if (source === 'edge_load' && autoPlaytest === true && !this.wantsAutoPlaytest(managed)) {
      // The edge's own default, not a choice of the user.
      if (this.isOnScreen) this.hub.applyDefaultAutoPlaytestForMode(managed, this.hub.modelProvider ?? '');
      return;
    }
    this.applyAutoPlaytest(autoPlaytest, source);
  }

  private wantsAutoPlaytest(managed: boolean): boolean {
    const { hub, choices } = this;
    return (
      choices?.hasChosenAutoPlaytest || hub.getDefaultAutoPlaytestForMode(managed, hub.modelProvider ?? '')
    );
  }

  private applyAutoPlaytest(value: unknown, source: string): void {
    if (typeof value !== 'boolean') return;
    const { hub, key } = this;
    if (source.startsWith('edge')) this.confirmedAutoPlaytest = value;
    // The user has switched it, here or elsewhere.
    const isChosen = ['ui_optimistic', 'ui_revert', 'edge_ws'].includes(source);
    hub.accounts.change(key, { autoPlaytest: value, ...(isChosen && { hasChosenAutoPlaytest: true }) });
    if (this.isOnScreen) hub.syncComposerFooterControls();
    console.log(`Applied autoPlaytest from ${source}:`, value);
  }

  private applyRoute(value: unknown, source: string): void {
    if (typeof value !== 'boolean') return;
    const { hub, key, choices } = this;
    if (isOlderThanChoice(choices?.routeChoice, source, value)) {
      console.log(
        `Ignoring stale use_quorvex_credits=${value} from ${source}; preserving recent user AI mode choice.`,
      );
      return;
    }
    if (source === 'edge_load' || source === 'edge_ws') this.noteRouteSaved(value);
    hub.accounts.change(key, { useQuorvexCredits: value });
    if (this.isOnScreen) {
      // The same answer again changes no model: while somebody signs in to a provider, the edge is asked repeatedly.
      if (choices?.useQuorvexCredits !== value) showRoute(hub, choices);
      this.showBalanceOfRoute(value);
    }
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

  /** Never rejects: the last known choices stay in force. */
  async load({
    timeoutMs = DEFAULT_SETTINGS_LOAD_TIMEOUT_MS,
    refreshManagedCredits = true,
  }: LoadOptions = {}): Promise<void> {
    const { hub, key, balance } = this;
    const hasLimit = Number.isFinite(timeoutMs) && timeoutMs > 0;
    const signal = hasLimit ? AbortSignal.timeout(timeoutMs) : undefined;
    // The edge may answer before it has a switch that is still on its way.
    const isWriting = this.autoPlaytestWriter.isWriting || this.routeWriter.isWriting;
    const isUnsaved = this.choices?.isAutoPlaytestUnsaved === true;
    const choicesBefore = isWriting || isUnsaved ? null : this.autoPlaytestChoices;
    if (!isWriting) this.saveAgain();
    try {
      const payload = await fetchAccount(`${edgeUrlForApiKey(hub, key)}/settings`, key, signal);
      if (payload === null) return;
      const values = valuesOf(payload);
      if (values) {
        // Values from before a switch of the route also lack its turning off of Auto Playtest.
        const route = values.use_quorvex_credits;
        const isBehind =
          typeof route === 'boolean' && isOlderThanChoice(this.choices?.routeChoice, 'edge_load', route);
        this.apply(this.stillValid(values, isBehind ? null : choicesBefore), 'edge_load');
        console.log('Loaded settings from edge: autoPlaytest =', this.choices?.autoPlaytest);
      }
      // An account without settings has its mode at least, and a new one has neither.
      if (!this.choices) this.applyRoute(getAccountPayloadManagedMode(payload) ?? false, 'edge_load');
      if (!this.isOnScreen) return;
      if (!balance.applyAccountBalancePayload(payload)) hub.applyPendingQuorvexCreditsDefaultMigration();
      if (refreshManagedCredits && this.choices?.useQuorvexCredits) await balance.refreshManagedAiCredits();
    } catch (error) {
      if (signal?.aborted) console.warn(`Timed out loading settings from edge after ${timeoutMs}ms`);
      else console.warn('Failed to load settings from edge:', error);
    }
  }

  // ---- writing

  /** Writes the value in force, which the user has just set. */
  saveAutoPlaytest(): void {
    const number = ++this.autoPlaytestChoices;
    const value = this.choices?.autoPlaytest ?? this.hub.autoPlaytest;
    // A switch: before it, the edge held the other value.
    this.confirmedAutoPlaytest ??= !value;
    this.hub.accounts.change(this.key, { isAutoPlaytestUnsaved: true });
    void this.autoPlaytestWriter.push({ value, number });
  }

  saveRoute(value: boolean): void {
    const number = ++this.autoPlaytestChoices;
    this.confirmedAutoPlaytest ??= false;
    const chosen = this.choices?.routeChoice;
    // From before the write, so that one which hangs, or ends with the page, counts as failed too.
    this.hub.accounts.change(this.key, {
      isAutoPlaytestUnsaved: true,
      ...(chosen?.value === value && { routeChoice: { ...chosen, isUnsaved: true } }),
    });
    void this.routeWriter.push({ value, number });
  }

  /** What the edge has refused, or the end of the page has cut off. */
  private saveAgain(): void {
    const { choices, key } = this;
    if (choices?.isAutoPlaytestUnsaved) this.saveAutoPlaytest();
    if (!choices?.routeChoice?.isUnsaved) return;
    const { value } = choices.routeChoice;
    // The choice counts as made now: the edge may yet answer with what it held before.
    this.hub.accounts.change(key, { routeChoice: { ...chooseRouteNow(value), isUnsaved: true } });
    void this.routeWriter.push({ value, number: null });
  }

  /** The edge is known to hold this route. */
  private noteRouteSaved(value: boolean): void {
    const chosen = this.choices?.routeChoice;
    if (chosen?.isUnsaved && chosen.value === value)
      this.hub.accounts.change(this.key, { routeChoice: { ...chosen, isUnsaved: false } });
  }

  /** The edge has Auto Playtest as the switch of this number left it, or has refused it. */
  private noteAutoPlaytestSettled(number: number | null): void {
    if (number === this.autoPlaytestChoices)
      this.hub.accounts.change(this.key, { isAutoPlaytestUnsaved: false });
  }

  /** One after another: a switch of the route must not overtake, and undo, the switch of Auto Playtest after it. */
  private put(change: object): Promise<Readonly<Record<string, unknown>> | null> {
    const answer = this.lastWrite.then(() => this.request(change));
    this.lastWrite = answer.catch(() => {});
    return answer;
  }

  /** The values that the edge holds now, when it tells them. */
  private async request(change: object): Promise<Readonly<Record<string, unknown>> | null> {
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

  private async writeAutoPlaytest({ value, number }: Choice): Promise<void> {
    const hasNewer = () => number !== this.autoPlaytestChoices;
    if (hasNewer()) return;
    this.apply({ autoPlaytest: value }, 'ui_optimistic');
    try {
      const values = await this.put({ key: 'autoPlaytest', value });
      this.noteAutoPlaytestSettled(number);
      const confirmed = values ? values.autoPlaytest : value;
      if (typeof confirmed === 'boolean') this.confirmedAutoPlaytest = confirmed;
      const isCurrent = !hasNewer() && this.choices?.autoPlaytest === value;
      if (values && isCurrent) this.apply(values, 'edge_write_response');
      console.log('Settings synced to edge: autoPlaytest =', value);
    } catch (error) {
      if (hasNewer()) {
        console.warn('Failed to sync stale autoPlaytest value; retrying latest selection:', error);
        return;
      }
      this.noteAutoPlaytestSettled(number);
      this.apply({ autoPlaytest: this.confirmedAutoPlaytest }, 'ui_revert');
      console.error('Failed to sync settings to edge:', error);
    }
  }

  /** A change of route turns automatic playtests off, here and at the edge. */
  private async writeRoute({ value, number }: Choice, hasNewer: () => boolean): Promise<void> {
    const change: AccountSettingsValues = { use_quorvex_credits: value, autoPlaytest: false };
    const apply = (values: Readonly<Record<string, unknown>>, source: string) =>
      this.apply(this.stillValid(values, number), source);
    apply(change, 'ui_optimistic');
    try {
      let values = await this.put(this.stillValid(change, number));
      this.noteAutoPlaytestSettled(number);
      if (typeof values?.use_quorvex_credits === 'boolean' && values.use_quorvex_credits !== value) {
        console.log(
          'Ignoring stale use_quorvex_credits sync response; preserving local managed credits mode.',
        );
        values = { ...values, ...change };
      } else if (!hasNewer()) {
        this.noteRouteSaved(value);
      }
      const isCurrent = !hasNewer() && this.choices?.useQuorvexCredits === value;
      if (values && isCurrent) apply(values, 'edge_write_response');
      console.log('Settings synced to edge: use_quorvex_credits =', value);
    } catch (error) {
      if (hasNewer()) {
        console.warn('Failed to sync stale use_quorvex_credits value; retrying latest selection:', error);
        return;
      }
      apply(change, 'ui_preserve');
      console.error('Failed to sync use_quorvex_credits to edge:', error);
    }
  }
}
