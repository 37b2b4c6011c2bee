/**
 * All that is still to come, each with the least that the rest of the page relies on: managers, bindings of elements
 * that the markup lacks, frames without a handler, items without a card.
 *
 * A feature that is built empties its group, the group's own imports included, and the compiler shows who used it.
 * The heading stays, so that changes to neighbouring groups merge.
 */
import type { ElementId } from './core/element-ids.ts';
import type { Hub } from './core/hub.ts';
import { findById } from './ui/dom.ts';

/** The one way past the check of ids: no element has this one yet. */
const awaited = (id: string) => id as ElementId;

function onAwaitedClicks(handlers: Readonly<Record<string, () => unknown>>): void {
  for (const [id, handler] of Object.entries(handlers))
    findById(awaited(id))?.addEventListener('click', handler);
}

// ---- cloud copies of chats

// ---- retries

// ---- remote prompts

// ---- telemetry

// ---- task notifications

// ---- rewind

// ---- setup

// ---- rojo

import type { RojoManagerApi } from './core/contracts/setup.ts';

export class RojoManager implements RojoManagerApi {
  readonly running = false;
  updateButton(): void {}
  async checkStatus(): Promise<void> {}
  async toggle(): Promise<void> {}
  showContextMenu(): void {}
  hideContextMenu(): void {}
  showLogsModal(): void {}
  closeLogsModal(): void {}
  clearLogs(): void {}
  addLog(): void {}
  showError(): void {}
  closeErrorModal(): void {}
  closeSetupModal(): void {}
}

export function wireRojoButton({ rojoManager }: Hub): void {
  onAwaitedClicks({
    'btn-rojo': () => rojoManager.toggle(),
    'rojo-menu-logs': () => {
      rojoManager.hideContextMenu();
      rojoManager.showLogsModal();
    },
  });
  findById(awaited('btn-rojo'))?.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    rojoManager.showContextMenu(event.clientX, event.clientY);
  });
}

export function wireRojoDialogs(hub: Hub): void {
  const { rojoManager } = hub;
  onAwaitedClicks({
    'btn-close-rojo-setup': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-later': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-create': () => {
      rojoManager.closeSetupModal();
      hub.showNewProjectModal();
    },
    'btn-close-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-ok-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-close-rojo-logs': () => rojoManager.closeLogsModal(),
    'btn-clear-rojo-logs': () => rojoManager.clearLogs(),
  });
}

// ---- picker

// ---- slash commands

import type { SlashCommandManagerApi } from './core/contracts/composer.ts';

/** The "+" only shows and hides its panel, which has no keys yet. */
export function wireExtrasPanel(): void {
  findById('composer-extras-trigger')?.addEventListener('click', () => {
    findById('composer-extras-panel')?.toggleAttribute('hidden');
  });
}

export class SlashCommandManager implements SlashCommandManagerApi {
  handleKeyDown(): boolean {
    return false;
  }
  updateForInput(): void {}
  hide(): void {}
}

// ---- announcements

import type { AnnouncementOperations } from './core/contracts/composer.ts';

/** No model is announced yet, so there is nothing to close. */
export const announcements: AnnouncementOperations = {
  maybeShowAstraAnnouncement: async () => false,
  maybeShowFable51Announcement: async () => false,
  closeAstraAnnouncement() {},
  closeFable51Announcement() {},
  selectAstraAndCloseAnnouncement() {},
  selectFable51AndCloseAnnouncement() {},
};

export function announcementClosers(hub: Hub): [ElementId, () => void][] {
  return [
    [awaited('astra-announcement-modal'), () => hub.closeAstraAnnouncement()],
    [awaited('fable51-announcement-modal'), () => hub.closeFable51Announcement()],
  ];
}

export function wireAnnouncements(hub: Hub): void {
  onAwaitedClicks({
    'btn-astra-try': () => hub.selectAstraAndCloseAnnouncement(),
    'btn-astra-close': () => hub.closeAstraAnnouncement(),
    'btn-fable51-try': () => hub.selectFable51AndCloseAnnouncement(),
    'btn-fable51-close': () => hub.closeFable51Announcement(),
  });
}

// ---- notices of Studio and Blender

// ---- playtest cards

// ---- galleries, effect sheets and 3D previews

// ---- plans

import type { PlanModeManagerApi } from './core/contracts/cards.ts';

export const PLAN_FRAMES = { plan_mode_enter: null, ask_user_question: null, plan_mode_exit: null };

/** Nothing turns plan mode on; old chats may still hold its items. */
export class PlanModeManager implements PlanModeManagerApi {
  handleAssistantOutput(): void {}
  handleSessionFinished(): void {}
  handlePlanModeResponseDesynced(): void {}
  handleWorkingHint(): void {}
  getLatestPendingQuestionId(): null {
    return null;
  }
  renderAskQuestion(): HTMLElement {
    return document.createElement('div');
  }
  renderPlanReview(): HTMLElement {
    return document.createElement('div');
  }
  renderPlanEnter(): HTMLElement {
    return document.createElement('div');
  }
  syncComposerDock(): void {}
}

// ---- skills
