/** Tells a returning user once of a new model that they can run. */
import type { AnnouncementOperations, ModelAuthMap } from '../core/contracts/composer.ts';
import type { ElementId } from '../core/element-ids.ts';
import type { Hub } from '../core/hub.ts';
import { getBool, KEYS, set } from '../core/storage.ts';
import { isModelAvailableOnPlatform } from '../models/release-availability.ts';
import { findById } from '../ui/dom.ts';
import { hideDialog, showDialog } from '../ui/modals.ts';

/**
 * What `show` and `close` need for one dialog. The shown key is set on closing, not on opening, so
 * an announcement that was never closed can come again.
 */
interface Announcement {
  model: string;
  modalId: ElementId;
  tryButtonId: ElementId;
  shownKey: string;
}

const ASTRA: Announcement = {
  model: 'gpt-6-astra',
  modalId: 'astra-announcement-modal',
  tryButtonId: 'btn-astra-try',
  shownKey: KEYS.astraAnnouncementShown,
};

const FABLE_51: Announcement = {
  model: 'claude-fable-5-1[1m]',
  modalId: 'fable51-announcement-modal',
  tryButtonId: 'btn-fable51-try',
  shownKey: KEYS.fable51AnnouncementShown,
};

/**
 * Either sign is enough: the managed provider itself, or credits switched on while another
 * provider is selected.
 */
function isManagedMode(hub: Hub): boolean {
  return hub.normalizeModelProvider(hub.modelProvider) === 'quorvex' || hub.isUseQuorvexCreditsEnabled();
}

/**
 * A failed read counts as signed out. No shown key is set then, so a later call can still announce
 * the model.
 */
async function isSignedIn(hub: Hub, provider: keyof ModelAuthMap): Promise<boolean> {
  try {
    return (await hub.getModelAuthMap())[provider];
  } catch (error) {
    console.warn('[MODEL] No announcement without the state of the sign-ins:', error);
    return false;
  }
}

/**
 * Returns whether the dialog was opened, which tells the caller whether another announcement may
 * follow. The key is checked again here because the callers may have waited for the sign-ins since
 * their own check.
 */
function show(hub: Hub, { modalId, tryButtonId, shownKey }: Announcement): boolean {
  if (!findById(modalId) || getBool(shownKey)) return false;
  // The chat that comes back at the start has the keyboard in its composer, where nobody writes yet.
  if (!navigator.userActivation.hasBeenActive) findById('input-message')?.blur();
  showDialog(hub, modalId, findById(tryButtonId), { isAsked: false });
  return true;
}

function close(hub: Hub, { modalId, shownKey }: Announcement): void {
  set(shownKey, true);
  hideDialog(hub, modalId);
}

/**
 * The methods run with the hub as `this`, so they have to be called on it.
 */
export const announcements: AnnouncementOperations & ThisType<Hub> = {
  async maybeShowAstraAnnouncement() {
    // These checks need no waiting and come first, so a closed announcement doesn't cause the
    // sign-ins to be read.
    if (!isModelAvailableOnPlatform(ASTRA.model) || getBool(ASTRA.shownKey)) return false;
    // Read once, so the condition and the access text below go by the same mode. On credits,
    // neither the sign-in nor the plan matters.
    const managed = isManagedMode(this);
    // Reading the sign-ins also brings the plan up to date.
    if (!managed && (!(await isSignedIn(this, 'codex')) || this.isCodexFreeAccount())) return false;
    findById('astra-announcement-access')?.replaceChildren(
      managed
        ? 'Available with Quorvex Credits. Astra’s token rates are 2.5× Sol’s.'
        : 'Use your connected OpenAI account. Astra access depends on your account’s rollout eligibility.',
    );
    return show(this, ASTRA);
  },
  async maybeShowFable51Announcement() {
    if (getBool(FABLE_51.shownKey) || isManagedMode(this)) return false;
    // The account's settings may put the user on credits while the CLI is asked.
    return (await isSignedIn(this, 'claude')) && !isManagedMode(this) && show(this, FABLE_51);
  },
  closeAstraAnnouncement() {
    close(this, ASTRA);
  },
  closeFable51Announcement() {
    close(this, FABLE_51);
  },
  selectAstraAndCloseAnnouncement() {
    // Leaves the dialog open and the key unset when the model can't run on this platform.
    if (!isModelAvailableOnPlatform(ASTRA.model)) return;
    // With credits on, the name goes through the credits' own mapping; otherwise it is fitted to
    // Codex. Either result is picked under `codex`.
    const model = isManagedMode(this)
      ? this.coerceQuorvexCreditsModel(ASTRA.model)
      : this.coerceModelForProvider('codex', ASTRA.model);
    this.setReasoningLevelForModel(ASTRA.model, 'medium');
    this.pickModel('codex', model);
    close(this, ASTRA);
  },
  selectFable51AndCloseAnnouncement() {
    // Picking comes before closing, so an error thrown by the pick leaves the announcement
    // unmarked.
    this.pickModel('claude', this.coerceModelForProvider('claude', FABLE_51.model));
    close(this, FABLE_51);
  },
};
