/** The main view shows one chat or the welcome, unless a setup screen covers it. */

import type { ElementId } from '../core/element-ids.ts';
import { byId, findById } from './dom.ts';

export const SETUP_SCREENS = [
  'setup-splash-screen',
  'apikey-setup-screen',
  'setup-install-screen',
  'setup-auth-screen',
  'plugin-setup-screen',
  'studio-restart-setup-screen',
  'advanced-input-setup-screen',
] as const satisfies readonly ElementId[];

export type SetupScreen = (typeof SETUP_SCREENS)[number];

export function isShown(id: ElementId): boolean {
  const screen = findById(id);
  return screen !== null && !screen.classList.contains('hidden');
}

/** Whether the setup is on screen; it also is between two of its screens. */
export function isSetupUp(): boolean {
  return document.body.classList.contains('is-onboarding');
}

/** A setup in progress isn't pushed aside: the chat shows when it is done. */
export function showChatScreen(): void {
  byId('welcome-screen').classList.add('hidden');
  if (!SETUP_SCREENS.some(isShown)) byId('chat-view').classList.remove('hidden');
}

export function showWelcomeScreen(): void {
  byId('welcome-screen').classList.remove('hidden');
  byId('chat-view').classList.add('hidden');
}

export function hideMainScreens(): void {
  byId('welcome-screen').classList.add('hidden');
  byId('chat-view').classList.add('hidden');
}
