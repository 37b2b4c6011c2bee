/*
 * Loads the bundle of the skills page on demand and opens the panel that it brings. The opener
 * waits for the bundle, makes a panel for the given library and opens it; when a step fails, the
 * error is logged and shown in the page.
 */
import type { SkillsManagerApi } from '../core/contracts/settings.ts';
import { errorMessage } from '../core/errors.ts';
import { byId, el } from '../ui/dom.ts';
import { loadBundle, loadOnce } from '../ui/load-bundle.ts';
import type { SkillsLibrary } from './library/skills-library.ts';
import type { SkillsBundle } from './skills-bundle.ts';

const BUNDLE = 'skills.js';
const FAILURE = 'The skills page could not be loaded. Open the settings again to retry.';

export const loadSkillsBundle = loadOnce(
  (): Promise<SkillsBundle> => loadBundle(BUNDLE, () => globalThis.quorvexSkills, FAILURE),
);

/** The panel is built at the first opening, and serves all later ones. */
export function panelOpener(manager: SkillsLibrary): SkillsManagerApi['openPanel'] {
  const loadPanel = loadOnce(async () => new (await loadSkillsBundle()).SkillsSettingsPanel(manager));
  return async () => {
    try {
      (await loadPanel()).open();
    } catch (error) {
      console.error('[SKILLS] Could not open the skills page:', error);
      // Replaces what stood there, so repeated failures don't pile up messages.
      byId('skills-user-container').replaceChildren(
        el('p', { class: 'settings-row field-error' }, errorMessage(error)),
      );
    }
  };
}
