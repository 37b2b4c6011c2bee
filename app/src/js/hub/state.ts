/*
 * Gives the hub its starting values, on top of the store-backed accessors that it inherits from
 * HubStoreState. The class is abstract and merely declares three of its methods, so whatever
 * completes the hub has to supply them before they are called. Each per-chat map is handed the hub
 * itself, and the two prompt maps also get a callback into markPromptStashDirty.
 */
import { KnownAccounts } from '../core/accounts.ts';
import { ChatMap } from '../core/chat-map.ts';
import type { ComposerImageStash, CreditsDefaultMigration } from '../core/contracts/composer.ts';
import type { QueuedPrompt } from '../core/contracts/conversation.ts';
import type { AccountBalance } from '../core/contracts/settings.ts';
import type { HubFields, PageConfig } from '../core/contracts/state.ts';
import type { PromptText, RoutePriority } from '../core/records.ts';
import { addressesOfSite, services } from '../core/service-settings.ts';
import { HubStoreState } from './store-state.ts';

/**
 * Builds a new object on each call. loadRuntimeConfig writes the site's proxy switch into the
 * configuration it is given, and that write mustn't land in a shared constant.
 */
function productionConfig(): PageConfig {
  const { site, app } = services.prod;
  return { isTest: false, appUrl: app, ...addressesOfSite(site), claudeApiProxyEnabled: true };
}

/** The hub's own fields, as they are before anything stored has been read. */
export abstract class HubState extends HubStoreState implements HubFields {
  /**
   * `declare` creates no property. An ordinary field here could put undefined on the instance and
   * hide a method of the same name on the prototype.
   */
  declare markPromptStashDirty: () => void;
  declare hasExplicitAutoPlaytestPreference: () => boolean;
  declare getDefaultAutoPlaytestForMode: (useQuorvexCredits?: boolean, provider?: string) => boolean;

  /**
   * `this` is still under construction here: the inherited `store` is set, but the fields below
   * aren't.
   */
  readonly accounts = new KnownAccounts(this);
  wsUrl: string | null = null;
  projectDir: string | null = null;
  apiKey = '';
  config: PageConfig = productionConfig();
  codexAccountPlanRaw = '';
  customPrompt = '';

  pendingQuorvexCreditsDefaultMigration: CreditsDefaultMigration | null = null;
  quorvexCreditsRoutePriority: RoutePriority = 'economy';
  hasAutoPlaytestPreference = false;
  autoPlaytest = false;
  codexPlaytestSubagentModel = 'auto';
  accountCreditsBalance: AccountBalance | null = null;
  latestAccountBalancePayload: unknown = null;

  pendingSyncReplayScheduled = false;
  /**
   * The arrow function looks the method up when it is called, so the method may be attached after
   * construction.
   */
  promptStash = new ChatMap<string>(this, () => this.markPromptStashDirty());
  unsavedPrompts = new ChatMap<readonly PromptText[]>(this, () => this.markPromptStashDirty());
  promptStashDirtyFlag = false;
  promptStashSaveTimer: number | null = null;
  composerImageStash: ComposerImageStash = new ChatMap(this);

  editingProjectId: string | null = null;
  editingChatId: string | null = null;
  sidebarCollapsed = false;

  messageQueues = new ChatMap<QueuedPrompt[]>(this);
  processingStartedAt = new ChatMap<number>(this);
  prewarmedChatIds = new Set<string>();
  _lastDiscordPresenceKey = '';
}
