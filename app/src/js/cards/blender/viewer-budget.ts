/** Each viewer holds a drawing context, of which a window has few: the one that was shown longest ago gives way. */
import { PreviewViewer, type ViewerOwner } from './preview-viewer.ts';

const MAX_LIVE_VIEWERS = 4;

/** From viewers in the order in which they were last shown. One that nobody sees goes first, the dock's never. */
export function pickViewerToEvict<Viewer extends { container: object; onScreen: boolean }>(
  viewers: readonly Viewer[],
  liveContainer: object | null,
): Viewer | null {
  const candidates = viewers.filter(({ container }) => container !== liveContainer);
  return candidates.find(({ onScreen }) => !onScreen) ?? candidates[0] ?? null;
}

export class ViewerBudget implements ViewerOwner {
  /** The viewers by their containers, the least recently shown first. */
  private readonly liveViewers = new Map<HTMLElement, PreviewViewer>();

  constructor(readonly previewUrl: (path: string) => string) {}

  viewerOf(container: HTMLElement): PreviewViewer | undefined {
    return this.liveViewers.get(container);
  }

  openViewer(container: HTMLElement, liveContainer: HTMLElement | null): void {
    const { liveViewers } = this;
    const present = liveViewers.get(container);
    if (present) {
      liveViewers.delete(container);
      liveViewers.set(container, present);
      present.resume();
      return;
    }
    if (liveViewers.size >= MAX_LIVE_VIEWERS) {
      this.closeViewer(pickViewerToEvict([...liveViewers.values()], liveContainer));
    }
    const viewer = new PreviewViewer(container, this);
    liveViewers.set(container, viewer);
    void viewer.start();
  }

  retryFailed(): void {
    for (const viewer of this.liveViewers.values()) viewer.retry();
  }

  closeViewer(viewer: PreviewViewer | null | undefined): void {
    if (!viewer) return;
    this.liveViewers.delete(viewer.container);
    viewer.dispose();
  }
}
