/** The counter at the foot of the sidebar, and where its figures come from. */

import { accountOnScreen } from '../core/accounts.ts';
import type { Hub } from '../core/hub.ts';
import { resolveEdgeUrlForApiKey, resolveSiteUrlForApiKey } from '../setup/sign-in/api-validation.ts';
import { findById } from '../ui/dom.ts';
import {
  describeCounter,
  getAccountPayloadManagedMode,
  MANAGED,
  normalizeAccountBalancePayload,
  readCharge,
  readManagedAmount,
} from './balance.ts';

export const edgeUrlForApiKey = (hub: Hub, apiKey: string): string =>
  resolveEdgeUrlForApiKey(apiKey, hub.config.edgeUrl);

export const siteUrlForApiKey = (hub: Hub, apiKey: string): string =>
  resolveSiteUrlForApiKey(apiKey, hub.config.siteUrl);

/** The account's data from edge or site; null for any answer but a success. */
export async function fetchAccount(url: string, apiKey: string, signal?: AbortSignal): Promise<unknown> {
  const response = await fetch(url, { headers: { Authorization: `Bearer ${apiKey}` }, signal });
  return response.ok ? response.json() : null;
}

/** Shows the balance of the account on screen. */
export class AccountBalanceCounter {
  constructor(private readonly hub: Hub) {}

  /** The next account's figures may never come, and until they do the previous one's would pass for them. */
  forgetAccount(): void {
    this.hub.latestAccountBalancePayload = null;
    this.clearBalance();
  }

  clearBalance(): void {
    this.hub.accountCreditsBalance = null;
    this.hub.updateCredits({ actionsRemaining: null, actionsLimit: null });
    this.hideActionsDisplay();
  }

  /** True when the payload held a balance. */
  applyAccountBalancePayload(payload: unknown): boolean {
    const { hub } = this;
    const { key } = accountOnScreen(hub);
    const stated = getAccountPayloadManagedMode(payload);
    const isStale = stated !== null && hub.accounts.shouldPreserveLocalAiModeChoice(key, stated);
    const balance = normalizeAccountBalancePayload(payload, {
      managedRoute: isStale ? !stated : (stated ?? hub.useQuorvexCredits),
      balance: hub.accountCreditsBalance,
      limit: hub.actionsLimit,
    });
    if (!balance) return false;
    if (isStale) {
      console.log(
        `Ignoring stale account payload AI mode (${stated}); preserving recent user choice (${!stated}).`,
      );
    } else if (stated !== null) {
      hub.accounts.change(key, { useQuorvexCredits: stated });
    }
    hub.applyPendingQuorvexCreditsDefaultMigration();
    hub.latestAccountBalancePayload = payload;
    hub.accountCreditsBalance = balance;
    hub.updateCredits({
      actionsRemaining: balance.remaining,
      actionsLimit: balance.limit ?? hub.actionsLimit,
    });
    this.updateActionsDisplay();
    return true;
  }

  /** The site's answer; true when it held an amount. */
  applyManagedAiCreditsPayload(payload: unknown): boolean {
    const amount = readManagedAmount(payload);
    if (amount === null) return false;
    if (!this.hub.useQuorvexCredits) {
      this.hub.applyPendingQuorvexCreditsDefaultMigration();
      return true;
    }
    return this.applyAccountBalancePayload({
      account_credits: { balance_type: MANAGED, label: 'Quorvex Credits', credits_remaining: amount },
    });
  }

  updateActionsDisplay(): void {
    const { accountCreditsBalance: balance, actionsRemaining: remaining, actionsLimit: limit } = this.hub;
    const counter = findById('actions-counter');
    const fill = findById('actions-bar-fill');
    // A figure that nobody has told would be a wrong one.
    if (!counter || !fill || (!balance && remaining === null)) return;
    const view = describeCounter(balance, { remaining, limit }, this.hub.useQuorvexCredits);
    counter.classList.remove('hidden');
    counter.classList.toggle('is-managed-credits', view.isManagedCredits);
    findById('actions-label')?.replaceChildren(view.label);
    findById('actions-text')?.replaceChildren(view.figure);
    findById('actions-bar')?.classList.toggle('hidden', !view.meter);
    fill.style.width = `${view.meter?.share ?? 0}%`;
    fill.classList.toggle('warning', view.meter?.level === 'warning');
    fill.classList.toggle('critical', view.meter?.level === 'critical');
  }

  hideActionsDisplay(): void {
    findById('actions-counter')?.classList.add('hidden');
  }

  /** An estimate until the server tells its figure after the turn. */
  applyOptimisticCharge(cost: unknown): void {
    const charge = readCharge(cost);
    const { accountCreditsBalance: balance, actionsRemaining } = this.hub;
    if (charge === 0 || (!balance && actionsRemaining === null)) return;
    if (balance) balance.remaining = Math.max(0, balance.remaining - charge);
    if (actionsRemaining !== null) this.hub.actionsRemaining = Math.max(0, actionsRemaining - charge);
    this.updateActionsDisplay();
  }

  /** The balance of the route in force; null when it can't be had, and the counter keeps its figures. */
  async refreshActions(): Promise<unknown> {
    const { hub } = this;
    if (hub.useQuorvexCredits) return this.refreshManagedAiCredits();
    const { key: apiKey } = accountOnScreen(hub);
    if (!apiKey) return null;
    try {
      const payload = await fetchAccount(`${edgeUrlForApiKey(hub, apiKey)}/settings`, apiKey);
      if (accountOnScreen(hub).key !== apiKey) return null;
      this.applyAccountBalancePayload(payload);
      return payload;
    } catch {
      // The next turn asks again.
      return null;
    }
  }

  async refreshManagedAiCredits(): Promise<unknown> {
    const { hub } = this;
    const { key: apiKey } = accountOnScreen(hub);
    if (!apiKey) return null;
    try {
      const payload = await fetchAccount(`${siteUrlForApiKey(hub, apiKey)}/api/ai/credits`, apiKey);
      // One account's credits never show under another key.
      if (payload === null || accountOnScreen(hub).key !== apiKey) return null;
      this.applyManagedAiCreditsPayload(payload);
      return payload;
    } catch (error) {
      console.warn('Failed to refresh managed AI credits:', error);
      return null;
    }
  }
}
