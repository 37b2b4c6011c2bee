/** The helper link, the dialogs and the pictures, as other features use them. */
import type { OutboundFrame } from '../../protocol/frames.ts';
import type { SecretsSnapshot } from '../bridge.ts';
import type { ElementId } from '../element-ids.ts';

export type ConnectionState = 'idle' | 'connecting' | 'open' | 'backoff' | 'closed';

export interface WebSocketManagerApi {
  /** Replaced at every connection attempt: compare by identity to notice a reconnection. */
  readonly ws: WebSocket | null;
  readonly state: ConnectionState;
  /**
   * A connection that takes prompts is about to come: the page's first, until its error dialog, or one whose helper is
   * still being told what it must know.
   */
  readonly isStarting: boolean;
  /** The helper is connected and has heard of the key, the MCP servers and the skills. */
  readonly takesPrompts: boolean;
  connect(): void;
  /** The user's Retry. */
  forceReconnect(): void;
  /** False when the socket isn't open: the frame is dropped, nothing is queued. */
  send(frame: OutboundFrame | string): boolean;
  /** Tells the helper whose account its own connection to the edge belongs to. */
  announceKey(): void;
  showErrorModal(): void;
}

/** A note below the message, set apart from it. Either text is enough to show it. */
export interface AppAlertOptions {
  noteTitle?: string;
  noteMessage?: string;
  /** False for an answer that may come so late that the user writes elsewhere: it leaves the keyboard in a text. */
  isAsked?: boolean;
}

export interface ModalsApi {
  showDeleteChatModal(chatId: string, projectId: string, title?: string): void;
  closeDeleteChatModal(): void;
  confirmDeleteChat(): void;
  showDeleteProjectModal(projectId: string, name?: string): void;
  closeDeleteProjectModal(): void;
  updateDeleteProjectConfirmState(): void;
  confirmDeleteProject(): void;
  showAppAlertModal(
    title: string,
    message: string,
    focusSelector?: string | null,
    options?: AppAlertOptions,
  ): void;
  closeAppAlertModal(): void;
  captureModalFocus(modalId: ElementId): void;
  restoreFocusAfterModal(modalId: ElementId, preferredSelector?: string | null): void;
}

export interface ImagePreviewApi {
  normalizeLocalPreviewSrc(source: string): string;
  openImagePreview(source: string, altText?: string): void;
  closeImagePreview(): void;
}

/** The enlargement beside an attachment of the composer. */
export interface ComposerHoverPreviewApi {
  /** The attachment that is shown enlarged. */
  readonly activeComposerHoverAnchor: HTMLElement | null;
  showComposerImageHoverPreview(anchor: HTMLElement | null, source: string, altText?: string): void;
  hideComposerImageHoverPreview(): void;
}

/** Secrets in the platform's protected storage, read once before the hub is built and written through. */
export interface SecretsApi {
  /** False on a machine without protected storage: secrets then last for this run only. */
  readonly persistent: SecretsSnapshot['persistent'];
  get(name: string): string;
  /** An empty value deletes the secret. */
  set(name: string, value: string): void;
}
