/*
 * Gives callers a promise of the 3D library, read from a global that `viewer.js` has to set.
 */
import { loadBundle, loadOnce } from '../../ui/load-bundle.ts';
import type { ViewerLibrary } from './scene/viewer-bundle.ts';

const BUNDLE = 'viewer.js';
const FAILURE = 'The 3D library failed to load';

export const loadViewerLibrary = loadOnce(
  (): Promise<ViewerLibrary> => loadBundle(BUNDLE, () => globalThis.quorvexViewerLibrary, FAILURE),
);
