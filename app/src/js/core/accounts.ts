/**
 * Who pays for a request, and how. Key, route and Auto Playtest of an account are one value, so that nothing leaves with
 * one account's key and another's route. `accountOfChat` and `accountOnScreen` are the two ways to get it.
 */
import {
  type AccountChange,
  type AiModeUserChoice,
  CHOICE_HOLDS_MS,
  readAccountChanges,
  readAiModeUserChoice,
  shouldPreserveLocalAiModeChoice,
} from './account-changes.ts';
import { accountKeyOfChat, accountIdForApiKey as idOf } from './account-key.ts';
import type { Hub } from './hub.ts';
import { isOnScreen } from './on-screen.ts';
import { asRecord } from './outside-values.ts';
import { getJSON, getRaw, KEYS, remove, set } from './storage.ts';

/** What the owner of an account has chosen for it. */
export interface AccountChoices {
  /** The managed route; else the user's own subscription. */
  useQuorvexCredits: boolean;
  autoPlaytest: boolean;
  /** The user has chosen Auto Playtest, so no default of route and provider replaces it. */
  hasChosenAutoPlaytest: boolean;
  aiModeUserChoice: AiModeUserChoice | null;
}

export interface Account {
  readonly key: string;
  /** Null while nobody has told them: nothing is adapted to a route then. */
  readonly choices: Readonly<AccountChoices> | null;
}

/** An account that may be asked to pay. */
export interface KnownAccount extends Account {
  readonly choices: Readonly<AccountChoices>;
}

export const isKnown = (account: Account): account is KnownAccount =>
  account.key !== '' && account.choices !== null;

export function accountOfChat(hub: Hub, chatId: string): Account {
  const key = accountKeyOfChat(hub, chatId);
  const choices = hub.accounts.choicesOf(key);
  if (!choices || choices.hasChosenAutoPlaytest || isOnScreen(hub, chatId)) return { key, choices };
  // The default in the composer is that of the provider there.
  const provider = hub.getChatProvider(hub.store.getChatById(chatId));
  const autoPlaytest = hub.getDefaultAutoPlaytestForMode(choices.useQuorvexCredits, provider);
  return { key, choices: { ...choices, autoPlaytest } };
}

/** Runs on the user's own subscription while nobody has told the account's choices. */
export function payerOfChat(hub: Hub, chatId: string): KnownAccount {
  const { key, choices } = accountOfChat(hub, chatId);
  return { key, choices: choices ?? hub.accounts.assumedFor(key) };
}

/** The composer's: that of the open chat, and without one the active project's. */
export function accountOnScreen(hub: Hub): Account {
  const chat = hub.store.getActiveChat();
  if (chat) return accountOfChat(hub, chat.id);
  const key = hub.getEffectiveApiKey();
  return { key, choices: hub.accounts.choicesOf(key) };
}

function isOwnerUnknown(): boolean {
  const isRouteStored = getRaw(KEYS.useQuorvexCredits) !== null || getRaw(KEYS.byoSubscription) !== null;
  return isRouteStored && getRaw(KEYS.accountOnScreen) === null;
}

function readChoices(value: unknown): AccountChoices | null {
  const stored = asRecord(value);
  if (typeof stored.useQuorvexCredits !== 'boolean') return null;
  return {
    useQuorvexCredits: stored.useQuorvexCredits,
    autoPlaytest: stored.autoPlaytest === true,
    hasChosenAutoPlaytest: stored.hasChosenAutoPlaytest === true,
    aiModeUserChoice: readAiModeUserChoice(stored.aiModeUserChoice),
  };
}

/** Where the composer keeps the choices of the account on screen, and changes their defaults. */
type ComposerChoices = Pick<
  Hub,
  | 'useQuorvexCredits'
  | 'autoPlaytest'
  | 'hasAutoPlaytestPreference'
  | 'hasExplicitAutoPlaytestPreference'
  | 'getDefaultAutoPlaytestForMode'
>;

const NONE: readonly AccountChange[] = [];

/** The last known choices of every account that this machine has seen. */
export class KnownAccounts {
  /** The account on screen. */
  private shownId = idOf('');
  private isShownKnown = true;
  /** For the account on screen the composer's fields count. */
  private readonly records = new Map<string, AccountChoices>();
  private readonly unsaved = new Map<string, readonly AccountChange[]>();

  constructor(private readonly composer: ComposerChoices) {}

  /** At start, when the composer has read its keys. */
  restore(activeKey: string): void {
    for (const [id, stored] of Object.entries(asRecord(getJSON(KEYS.accountChoices, null)))) {
      const choices = readChoices(stored);
      if (choices) this.records.set(id, choices);
    }
    for (const [id, stored] of Object.entries(asRecord(getJSON(KEYS.unsavedAccountChanges, null))))
      this.unsaved.set(id, readAccountChanges(stored));
    const owner = getRaw(KEYS.accountOnScreen);
    if (owner) this.shownId = owner;
    // A guess until the stored projects are read, so it isn't kept.
    else if (isOwnerUnknown()) this.adopt(activeKey);
    else this.show(activeKey);
  }

  /**
   * Earlier versions didn't store whose choices the composer holds. They are the active project's account's, and its key
   * may have lain among the stored projects. While that key can't be read they wait for it, also over a restart.
   */
  giveToOwner(activeKey: string): void {
    if (!activeKey || !isOwnerUnknown()) return;
    this.adopt(activeKey);
    this.change(activeKey, { aiModeUserChoice: readAiModeUserChoice(getJSON(KEYS.aiModeUserChoice, null)) });
  }

  /** What the composer holds are the choices of this account. */
  adopt(key: string): void {
    this.shownId = idOf(key);
    this.isShownKnown = true;
  }

  isOnScreen(key: string): boolean {
    return this.shownId === idOf(key);
  }

  choicesOf(key: string): AccountChoices | null {
    if (!this.isOnScreen(key)) return this.records.get(idOf(key)) ?? null;
    return this.isShownKnown ? this.readComposer() : null;
  }

  /** Puts the choices of this account in place of those of the one before. False when it is on screen already. */
  show(key: string): boolean {
    if (this.isOnScreen(key)) return false;
    if (this.isShownKnown) this.records.set(this.shownId, this.readComposer());
    this.shownId = idOf(key);
    const known = this.records.get(this.shownId);
    this.isShownKnown = known !== undefined;
    const choices = known ?? this.unchosen(false);
    this.fillComposer(choices);
    if (choices.hasChosenAutoPlaytest) {
      set(KEYS.autoPlaytest, choices.autoPlaytest);
      set(KEYS.autoPlaytestUserSet, true);
    } else {
      remove(KEYS.autoPlaytest);
      remove(KEYS.autoPlaytestUserSet);
    }
    this.storeRecords();
    return true;
  }

  /** An account that was never seen is known from when its route is. */
  change(key: string, patch: Partial<AccountChoices>): void {
    const before = this.choicesOf(key);
    const isOnScreen = this.isOnScreen(key);
    const isKnown = before !== null || patch.useQuorvexCredits !== undefined;
    if (!isKnown && !isOnScreen) return;
    const choices = { ...(before ?? this.unchosen(patch.useQuorvexCredits === true, isOnScreen)), ...patch };
    // An off counts as the user's choice, whoever has set it; until there is one, a default follows the route.
    if (patch.autoPlaytest === false) choices.hasChosenAutoPlaytest = true;
    else if (
      patch.autoPlaytest === undefined &&
      !choices.hasChosenAutoPlaytest &&
      patch.useQuorvexCredits !== undefined
    )
      choices.autoPlaytest = this.composer.getDefaultAutoPlaytestForMode(patch.useQuorvexCredits);
    if (isKnown) {
      this.records.set(idOf(key), choices);
      this.storeRecords();
    }
    if (isOnScreen) {
      this.isShownKnown = isKnown;
      this.fillComposer(choices);
      // A default isn't stored.
      if (patch.autoPlaytest !== undefined) set(KEYS.autoPlaytest, patch.autoPlaytest);
      if (patch.hasChosenAutoPlaytest) set(KEYS.autoPlaytestUserSet, true);
    }
  }

  /** The user's switches that the edge doesn't hold yet: another list after every change to it. */
  unsavedChangesOf(key: string): readonly AccountChange[] {
    return this.unsaved.get(idOf(key)) ?? NONE;
  }

  setUnsavedChanges(key: string, changes: readonly AccountChange[]): void {
    this.unsaved.set(idOf(key), changes);
    set(KEYS.unsavedAccountChanges, JSON.stringify(Object.fromEntries(this.unsaved)));
  }

  /** For a while the edge may go on telling the route from before. */
  recordAiModeUserChoice(key: string, useCredits: boolean): void {
    this.change(key, { aiModeUserChoice: { value: useCredits, untilMs: Date.now() + CHOICE_HOLDS_MS } });
  }

  /** Whether the edge tells an older route than the user has chosen. */
  shouldPreserveLocalAiModeChoice(key: string, told: boolean): boolean {
    const choice = this.choicesOf(key)?.aiModeUserChoice ?? null;
    return shouldPreserveLocalAiModeChoice(told, choice, this.unsavedChangesOf(key), Date.now());
  }

  /** The route that costs nothing stands in for one that nobody knows. */
  assumedFor(key: string): AccountChoices {
    return this.unchosen(false, this.isOnScreen(key));
  }

  /** The user may have set Auto Playtest before the route was known. */
  private unchosen(useQuorvexCredits: boolean, isOnScreen = false): AccountChoices {
    const { composer } = this;
    const hasChosenAutoPlaytest = isOnScreen && composer.hasExplicitAutoPlaytestPreference();
    return {
      useQuorvexCredits,
      autoPlaytest: hasChosenAutoPlaytest
        ? composer.autoPlaytest
        : composer.getDefaultAutoPlaytestForMode(useQuorvexCredits),
      hasChosenAutoPlaytest,
      aiModeUserChoice: null,
    };
  }

  private readComposer(): AccountChoices {
    const { composer } = this;
    return {
      useQuorvexCredits: composer.useQuorvexCredits,
      autoPlaytest: composer.autoPlaytest,
      hasChosenAutoPlaytest: composer.hasExplicitAutoPlaytestPreference(),
      aiModeUserChoice: this.records.get(this.shownId)?.aiModeUserChoice ?? null,
    };
  }

  private fillComposer(choices: AccountChoices): void {
    const { composer } = this;
    composer.useQuorvexCredits = choices.useQuorvexCredits;
    composer.autoPlaytest = choices.autoPlaytest;
    composer.hasAutoPlaytestPreference = choices.hasChosenAutoPlaytest;
    set(KEYS.useQuorvexCredits, choices.useQuorvexCredits);
    set(KEYS.byoSubscription, !choices.useQuorvexCredits);
    if (choices.aiModeUserChoice) set(KEYS.aiModeUserChoice, JSON.stringify(choices.aiModeUserChoice));
    else remove(KEYS.aiModeUserChoice);
    set(KEYS.accountOnScreen, this.isShownKnown ? this.shownId : '');
  }

  private storeRecords(): void {
    set(KEYS.accountChoices, JSON.stringify(Object.fromEntries(this.records)));
  }
}
