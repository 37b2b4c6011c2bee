/** The counter at the foot of the sidebar, and where its figures come from. */

import type { Hub } from '../core/hub.ts';
import { KEYS, set } from '../core/storage.ts';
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

/** Makes the managed route, or the own subscription, the one in force. */
export function setRoute(app: Hub, managed: boolean): void {
  app.useQuorvexCredits = managed;
  set(KEYS.useQuorvexCredits, managed);
  set(KEYS.byoSubscription, !managed);
}

export const edgeUrlForApiKey = (app: Hub, apiKey: string): string =>
  resolveEdgeUrlForApiKey(apiKey, app.config.edgeUrl);

export const siteUrlForApiKey = (app: Hub, apiKey: string): string =>
  resolveSiteUrlForApiKey(apiKey, app.config.siteUrl);

/** The account's data from edge or site; null for any answer but a success. */
export async function fetchAccount(url: string, apiKey: string, signal?: AbortSignal): Promise<unknown> {
  const response = await fetch(url, { headers: { Authorization: `Bearer ${apiKey}` }, signal });
  return response.ok ? response.json() : null;
}

export class AccountBalanceCounter {
  constructor(private readonly app: Hub) {}

  /** True when the payload held a balance. */
  applyAccountBalancePayload(payload: unknown): boolean {
    const { app } = this;
    const stated = getAccountPayloadManagedMode(payload);
    const isStale = stated !== null && app.shouldPreserveLocalAiModeChoice('edge_balance', stated);
    const balance = normalizeAccountBalancePayload(payload, {
      managedRoute: isStale ? !stated : (stated ?? app.useQuorvexCredits),
      balance: app.accountCreditsBalance,
      limit: app.actionsLimit,
    });
    if (!balance) return false;
    if (isStale) {
      console.log(
        `Ignoring stale account payload AI mode (${stated}); preserving recent user choice (${!stated}).`,
      );
    } else if (stated !== null) {
      setRoute(app, stated);
    }
    app.applyPendingQuorvexCreditsDefaultMigration();
    app.latestAccountBalancePayload = payload;
    app.accountCreditsBalance = balance;
    app.updateCredits({
      actionsRemaining: balance.remaining,
      actionsLimit: balance.limit ?? app.actionsLimit,
    });
    this.updateActionsDisplay();
    return true;
  }

  /** The site's answer; true when it held an amount. */
  applyManagedAiCreditsPayload(payload: unknown): boolean {
    const amount = readManagedAmount(payload);
    if (amount === null) return false;
    if (!this.app.useQuorvexCredits) {
      this.app.applyPendingQuorvexCreditsDefaultMigration();
      return true;
    }
    return this.applyAccountBalancePayload({
      account_credits: { balance_type: MANAGED, label: 'Quorvex Credits', credits_remaining: amount },
    });
  }

  updateActionsDisplay(): void {
    const { accountCreditsBalance: balance, actionsRemaining: remaining, actionsLimit: limit } = this.app;
    const counter = findById('actions-counter');
    const fill = findById('actions-bar-fill');
    // A figure that nobody has told would be a wrong one.
    if (!counter || !fill || (!balance && remaining === null)) return;
    const view = describeCounter(balance, { remaining, limit }, this.app.useQuorvexCredits);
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
    const { accountCreditsBalance: balance, actionsRemaining } = this.app;
    if (charge === 0 || (!balance && actionsRemaining === null)) return;
    if (balance) balance.remaining = Math.max(0, balance.remaining - charge);
    if (actionsRemaining !== null) this.app.actionsRemaining = Math.max(0, actionsRemaining - charge);
    this.updateActionsDisplay();
  }

  /** The balance of the route in force; null when it can't be had, and the counter keeps its figures. */
  async refreshActions(): Promise<unknown> {
    const { app } = this;
    if (app.useQuorvexCredits) return this.refreshManagedAiCredits();
    const apiKey = app.getEffectiveApiKey();
    if (!apiKey) return null;
    try {
      const payload = await fetchAccount(`${edgeUrlForApiKey(app, apiKey)}/settings`, apiKey);
      this.applyAccountBalancePayload(payload);
      return payload;
    } catch {
      // The next turn asks again.
      return null;
    }
  }

  async refreshManagedAiCredits(): Promise<unknown> {
    const { app } = this;
    const apiKey = app.getEffectiveApiKey();
    if (!apiKey) return null;
    try {
      const payload = await fetchAccount(`${siteUrlForApiKey(app, apiKey)}/api/ai/credits`, apiKey);
      // One account's credits never show under another key.
      if (payload === null || app.getEffectiveApiKey() !== apiKey) return null;
      this.applyManagedAiCreditsPayload(payload);
      return payload;
    } catch (error) {
      console.warn('Failed to refresh managed AI credits:', error);
      return null;
    }
  }
}
