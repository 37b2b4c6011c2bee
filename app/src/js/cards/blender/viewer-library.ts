import { loadOnce, loadScript } from '../../ui/load-bundle.ts';
import type { ViewerLibrary } from './scene/viewer-bundle.ts';

const BUNDLE = 'viewer.js';
const FAILURE = 'The 3D library failed to load';

export const loadViewerLibrary = loadOnce(async (): Promise<ViewerLibrary> => {
  if (!globalThis.quorvexViewerLibrary) await loadScript(BUNDLE, FAILURE);
  const { quorvexViewerLibrary } = globalThis;
  if (!quorvexViewerLibrary) throw new Error(FAILURE);
  return quorvexViewerLibrary;
});
