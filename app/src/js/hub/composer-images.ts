/*
 * Fills the hub's picture methods with bodies that do nothing, so callers need no check before
 * calling them.
 */
import type { ComposerImageOperations } from '../core/hub/composer.ts';
import type { Hub } from '../core/hub.ts';

/** The composer takes no pictures yet. */
export const composerImages: ComposerImageOperations & ThisType<Hub> = {
  renderComposerImagePreview() {},
  async addComposerImages() {},
  handleComposerPaste() {},
  handleComposerFileSelection() {},
};
