/** Drains the queue of changes that earlier versions could not send to the edge. Nothing new enters it. */
import { isRecord, readRecord, readText } from '../../core/outside-values.ts';
import { getRaw, remove, set } from '../../core/storage.ts';

export const PENDING_SYNC_STORAGE_KEY = 'quorvex_pending_sync';
/**
 * Counted in UTF-16 units of the stored text, and checked before parsing, so an oversized queue
 * costs no parse at startup.
 */
const MAX_STARTUP_PENDING_SYNC_BLOB_CHARS = 512 * 1024;
const MAX_PENDING_SYNC_CHANGE_CHARS = 128 * 1024;
/** The chats' commits wait behind the replay. */
const REQUEST_TIMEOUT_MS = 30_000;

interface PendingCloudChange extends Readonly<Record<string, unknown>> {
  type: string;
}

interface EdgeRequest {
  method: 'POST' | 'PUT' | 'DELETE';
  path: string;
  body?: unknown;
}

/**
 * Only the type is checked here. The other fields stay unknown and are passed on as they were
 * stored.
 */
function isChange(entry: unknown): entry is PendingCloudChange {
  return isRecord(entry) && readText(entry.type) !== '';
}

function isSmallEnough(change: PendingCloudChange): boolean {
  const { length } = JSON.stringify(change);
  if (length <= MAX_PENDING_SYNC_CHANGE_CHARS) return true;
  console.warn(`ChatSync: Dropping oversized pending change (${change.type}, ${length} chars)`);
  return false;
}

/** A failure of the edge, a refused key and an answer that puts off say nothing about the change itself. */
const isRefusal = (status: number): boolean => status < 500 && ![401, 408, 429].includes(status);

/** A stored id stays one step of the path, whatever it holds. */
const step = (id: unknown): string => encodeURIComponent(String(id));

export class ChatSyncService {
  /**
   * What still has to be sent, in order. During a replay it holds only what was queued again since
   * the replay began, while storage still has the whole list.
   */
  private queue: PendingCloudChange[] = [];
  /**
   * Keeps a second flush from starting, and keeps queueChange from overwriting the stored list
   * with a partial one.
   */
  private isReplaying = false;

  constructor(
    private readonly getApiKey: () => string,
    private readonly getEdgeUrl: () => string,
  ) {
    addEventListener('online', () => void this.flushPendingChanges());
  }

  canSync(): boolean {
    return navigator.onLine && this.getApiKey() !== '';
  }

  getHeaders(): Record<string, string> {
    return { 'Content-Type': 'application/json', Authorization: `Bearer ${this.getApiKey()}` };
  }

  /**
   * Replaces the queue in memory with the stored one, less the entries that are malformed or too
   * large, and writes the result back. It must run before the first flush, which otherwise finds
   * an empty queue and does nothing.
   */
  loadPendingChanges(): void {
    const text = getRaw(PENDING_SYNC_STORAGE_KEY);
    if (!text) return;
    this.queue = [];
    if (text.length > MAX_STARTUP_PENDING_SYNC_BLOB_CHARS) {
      console.warn(`ChatSync: Clearing oversized legacy pending sync blob (${text.length} chars)`);
      this.store();
      return;
    }
    try {
      const stored: unknown = JSON.parse(text);
      if (Array.isArray(stored)) this.queue = stored.filter(isChange).filter(isSmallEnough);
      // Skipped when parsing throws, so unreadable text stays in storage until something else
      // stores the queue.
      this.store();
    } catch (error) {
      console.error('ChatSync: Failed to load pending changes:', error);
    }
  }

  /** The stored queue stays whole until the end: a page that closes meanwhile loses nothing. */
  async flushPendingChanges(): Promise<void> {
    if (!this.canSync() || this.queue.length === 0 || this.isReplaying) return;
    this.isReplaying = true;
    console.log(`ChatSync: Flushing ${this.queue.length} pending changes`);
    // splice(0) empties the queue and hands its entries to the loop. A change that fails is pushed
    // to the emptied queue, so this loop doesn't meet it again and it waits for the next flush.
    // One request at a time keeps the order, as an update may need the chat created just before
    // it.
    for (const change of this.queue.splice(0)) await this.replay(change);
    this.store();
    this.isReplaying = false;
  }

  /**
   * As in the methods below, the change is the form that can be queued and replayed again, and the
   * request is what the edge gets. True means that the edge accepted it.
   */
  saveProjects(projects: unknown): Promise<boolean> {
    const request = { method: 'PUT', path: '/chats/sync', body: { projects } } as const;
    return this.send({ type: 'full_sync', projects }, 'save projects', request);
  }

  createChat(projectId: unknown, chat: unknown): Promise<boolean> {
    const request = { method: 'POST', path: '/chats', body: { projectId, chat } } as const;
    return this.send({ type: 'create_chat', projectId, chat }, 'create chat', request);
  }

  updateChat(chatId: unknown, updates: unknown): Promise<boolean> {
    const request = { method: 'PUT', path: `/chats/${step(chatId)}`, body: updates } as const;
    return this.send({ type: 'update_chat', chatId, updates }, 'update chat', request);
  }

  deleteChat(chatId: unknown): Promise<boolean> {
    const request = { method: 'DELETE', path: `/chats/${step(chatId)}` } as const;
    return this.send({ type: 'delete_chat', chatId }, 'delete chat', request);
  }

  saveProject(project: unknown): Promise<boolean> {
    const request = {
      method: 'PUT',
      path: `/projects/${step(readRecord(project)?.id)}`,
      body: project,
    } as const;
    return this.send({ type: 'save_project', project }, 'save project', request);
  }

  deleteProject(projectId: unknown): Promise<boolean> {
    const request = { method: 'DELETE', path: `/projects/${step(projectId)}` } as const;
    return this.send({ type: 'delete_project', projectId }, 'delete project', request);
  }

  /**
   * The timestamp is set anew each time, so a change that is queued again carries the time of its
   * last failure.
   */
  queueChange(change: PendingCloudChange): void {
    this.queue.push({ ...change, timestamp: Date.now() });
    if (!this.isReplaying) this.store();
  }

  /** A change of an unknown type is dropped. */
  private async replay(change: PendingCloudChange): Promise<boolean> {
    switch (change.type) {
      case 'full_sync':
        return this.saveProjects(change.projects);
      case 'create_chat':
        return this.createChat(change.projectId, change.chat);
      case 'update_chat':
        return this.updateChat(change.chatId, change.updates);
      case 'delete_chat':
        return this.deleteChat(change.chatId);
      case 'save_project':
        return this.saveProject(change.project);
      case 'delete_project':
        return this.deleteProject(change.projectId);
      default:
        return false;
    }
  }

  /** A change that doesn't reach the edge is queued again. A refused one is dropped, unless it is a whole tree. */
  private async send(
    change: PendingCloudChange,
    action: string,
    { method, path, body }: EdgeRequest,
  ): Promise<boolean> {
    // Checked for each change, since the connection or the key can go during a replay. The rest of
    // the queue then passes through here and is kept without a request.
    if (!this.canSync()) {
      this.queueChange(change);
      return false;
    }
    try {
      const response = await fetch(`${this.getEdgeUrl()}${path}`, {
        method,
        headers: this.getHeaders(),
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      });
      if (response.ok) return true;
      // A 404 for an update ends here and the change is gone. A 503 or 429, or any failed status
      // for a full sync, goes on to the throw, and the catch below queues the change again.
      if (change.type !== 'full_sync' && isRefusal(response.status)) return false;
      const answer = await response.text();
      console.error('ChatSync: Server response:', answer);
      throw new Error(`Server error: ${response.status} - ${answer}`);
    } catch (error) {
      console.error(`ChatSync: Failed to ${action}:`, error);
      this.queueChange(change);
      return false;
    }
  }

  /**
   * An empty queue removes the entry instead of storing "[]", so the next load returns early.
   */
  private store(): void {
    if (this.queue.length > 0) set(PENDING_SYNC_STORAGE_KEY, JSON.stringify(this.queue));
    else remove(PENDING_SYNC_STORAGE_KEY);
  }
}
