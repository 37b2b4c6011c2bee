/** Everything the hub offers for the composer: one object from the modules that build it. */
import type { SelectionOperations } from '../../core/contracts/composer.ts';
import type { Hub } from '../../core/hub.ts';
import { announcements } from '../announcements.ts';
import { composerImages } from '../composer-images.ts';
import { contextUsage } from '../context-window/context-usage.ts';
import { promptDrafts } from '../prompt-drafts.ts';
import { managedRoute } from './managed-route.ts';
import { modelSelection } from './model-selection.ts';

export const selectionOperations: SelectionOperations & ThisType<Hub> = {
  ...modelSelection,
  ...managedRoute,
  ...contextUsage,
  ...composerImages,
  ...promptDrafts,
  ...announcements,
};
