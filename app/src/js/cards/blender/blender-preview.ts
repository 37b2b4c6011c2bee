/** The 3D previews of the page: those of the timeline, and the dock below it that follows a running turn's scene. */
import type { Hub } from '../../core/hub.ts';
import { readText, readTrimmedText } from '../../core/outside-values.ts';
import { el, findById } from '../../ui/dom.ts';
import { fillStage, findStage } from './preview-stage.ts';
import { ViewerBudget } from './viewer-budget.ts';

/** A timeline's item, or the snapshot on an activity row of an old chat. Both come from a file. */
export interface StoredPreview {
  readonly id?: unknown;
  readonly path?: unknown;
  readonly name?: unknown;
}

interface PreviewShell {
  element: HTMLElement;
  container: HTMLElement;
}

let helperOrigin = (): string => '';
let visibility: IntersectionObserver | null = null;
let docked: (PreviewShell & { chatId: string }) | null = null;

const budget = new ViewerBudget(previewUrl);
/** Every turn's end draws the chat anew; new elements would load every model in view again. */
const elementsByItem = new WeakMap<StoredPreview, PreviewShell>();
const observedContainers = new Set<HTMLElement>();
/** The newest scene of each chat's running turn. */
const livePaths = new Map<string, string>();

export function installBlenderPreviews(hub: Pick<Hub, 'getLocalServerBaseUrl'>): void {
  helperOrigin = () => hub.getLocalServerBaseUrl();
}

function previewUrl(path: string): string {
  return `${helperOrigin()}/blender-preview-file?path=${encodeURIComponent(path)}`;
}

function openViewer(container: HTMLElement): void {
  if (container.isConnected) budget.openViewer(container, docked?.container ?? null);
}

const createBlock = () => el('div', { class: 'message assistant message-blender-preview' });

function createPreviewShell(path: string, name = ''): PreviewShell {
  // A still looks like a viewer, so it becomes one when it is touched.
  const wakeOnPress = () => openViewer(container);
  // The focus may be here while the stage is scrolled away, where its viewer has to rest.
  const wakeOnKey = () => {
    if (!budget.viewerOf(container)) openViewer(container);
  };
  const container = el(
    'div',
    { class: 'blender-preview', dataset: { path } },
    el('div', {
      class: 'blender-preview-stage',
      tabIndex: 0,
      attrs: { role: 'group', 'aria-label': name ? `3D preview: ${name}` : '3D preview' },
      on: { pointerdown: wakeOnPress, keydown: wakeOnKey },
    }),
    name && el('div', { class: 'blender-preview-caption' }, name),
  );
  const element = createBlock();
  element.append(el('div', { class: 'message-content' }, container));
  return { element, container };
}

// ---- in the timeline

export function createBlenderPreviewElement(item: StoredPreview): HTMLElement {
  const path = readText(item.path);
  if (!path) return createBlock();
  let shell = elementsByItem.get(item);
  if (shell?.container.dataset.path !== path) {
    shell = createPreviewShell(path, readTrimmedText(item.name));
    if (typeof item.id === 'string') shell.element.dataset.timelineItemId = item.id;
    elementsByItem.set(item, shell);
  }
  observeContainer(shell.container);
  return shell.element;
}

/** A preview gets a viewer whenever half of it comes into view. */
function observeContainer(container: HTMLElement): void {
  visibility ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (isIntersecting && target instanceof HTMLElement) openViewer(target);
      }
    },
    { threshold: 0.5 },
  );
  visibility.observe(container);
  observedContainers.add(container);
}

/** Lets go of the previews that have left the page. Not while a list is being drawn: its previews are away then. */
export function pruneBlenderPreviews(): void {
  for (const container of observedContainers) {
    if (container.isConnected) continue;
    visibility?.unobserve(container);
    observedContainers.delete(container);
    budget.closeViewer(budget.viewerOf(container));
    fillStage(findStage(container));
  }
}

export function retryFailedPreviews(): void {
  budget.retryFailed();
}

// ---- the live dock

export function showLiveBlenderPreview(
  chatId: string,
  activeChatId: string | null,
  { path }: { path: string },
): void {
  livePaths.set(chatId, path);
  if (chatId === activeChatId) showInDock(chatId, path);
}

export function clearLiveBlenderPreview(chatId: string): void {
  livePaths.delete(chatId);
  if (docked?.chatId === chatId) clearDock();
}

export function syncLiveBlenderPreview(activeChatId: string | null): void {
  const path = activeChatId && livePaths.get(activeChatId);
  if (activeChatId && path) showInDock(activeChatId, path);
  else clearDock();
}

function showInDock(chatId: string, path: string): void {
  if (docked?.chatId !== chatId || !docked.container.isConnected) {
    clearDock();
    const dock = liveDock();
    if (!dock) return;
    docked = { chatId, ...createPreviewShell(path) };
    dock.replaceChildren(docked.element);
    dock.classList.remove('hidden');
  }
  const { container } = docked;
  const viewer = budget.viewerOf(container);
  if (!viewer) {
    container.dataset.path = path;
    openViewer(container);
  } else if (container.dataset.path !== path) {
    void viewer.load(path);
  }
}

/** After the list and not in it: new rows land above it. */
function liveDock(): HTMLElement | null {
  const present = findById('blender-live-preview');
  if (present) return present;
  const dock = el('div', { id: 'blender-live-preview', class: 'messages blender-live-dock' });
  findById('messages')?.after(dock);
  return dock.isConnected ? dock : null;
}

function clearDock(): void {
  if (!docked) return;
  const { element, container } = docked;
  docked = null;
  element.parentElement?.classList.add('hidden');
  // First off the page, so that its viewer takes no still.
  element.remove();
  budget.closeViewer(budget.viewerOf(container));
}
