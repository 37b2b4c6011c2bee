import type { StateStore } from './state-store.ts';

/** What a manager keeps for each chat. An entry goes with its chat, and a chat that is gone gets none. */
export class ChatMap<Value> extends Map<string, Value> {
  private readonly watched = new WeakSet<AbortSignal>();

  /** `release` ends what the entry of a chat that is gone still holds, such as a timer. `delete` doesn't call it. */
  constructor(
    private readonly hub: { readonly store: StateStore },
    private readonly release?: (value: Value, chatId: string) => void,
  ) {
    super();
  }

  override set(chatId: string, value: Value): this {
    const lifetime = this.hub.store.chatLifetime(chatId);
    if (lifetime.aborted) return this;
    if (!this.watched.has(lifetime)) {
      this.watched.add(lifetime);
      lifetime.addEventListener('abort', () => this.drop(chatId), { once: true });
    }
    return super.set(chatId, value);
  }

  private drop(chatId: string): void {
    const value = this.get(chatId);
    this.delete(chatId);
    if (value !== undefined) this.release?.(value, chatId);
  }
}
