/** Runs the requests about a chat one by one, and remembers deleted messages, so that a page that comes late shows none of them. */
import { keepNewest } from './util/newest.ts';

export const TOMB_TTL_MS = 30 * 24 * 3600 * 1000;
export const TOMB_MAX = 5000;

/**
 * Comes in place of a history page that was asked for before a deletion, and may show deleted messages. The host loads
 * it again.
 */
export interface StalePage {
  readonly stale: true;
}

export type SavedTombstones = Record<string, [msgId: string, at: number][]>;

interface Options {
  readonly now?: () => number;
}

interface Chat {
  /** Resolves when the last task of the queue has ended. */
  tail: Promise<unknown>;
  deletions: number;
  /**
   * Counts the deletions that were asked for, also those that still wait. A page that was loaded before the latest is stale.
   */
  generation: number;
  /** Ids of deleted messages with the time of their deletion. The first noted are dropped first. */
  readonly tombstones: Map<string, number>;
}

const asText = (value: unknown): string => String(value ?? '');

function idOfRow(row: unknown): unknown {
  const { msgId, id } = (row ?? {}) as { readonly msgId?: unknown; readonly id?: unknown };
  return msgId || id;
}

export class ChatQueue {
  private readonly now: () => number;
  private readonly chats = new Map<string, Chat>();

  constructor({ now = Date.now }: Options = {}) {
    this.now = now;
  }

  static fromJSON(saved: unknown, options?: Options): ChatQueue {
    const queue = new ChatQueue(options);
    if (typeof saved !== 'object' || saved === null) return queue;
    for (const [chatId, tombstones] of Object.entries(saved)) {
      for (const entry of Array.isArray(tombstones) ? tombstones : []) {
        if (Array.isArray(entry)) queue.tombstone(chatId, entry[0], entry[1]);
      }
    }
    return queue;
  }

  /** Runs a task once all earlier tasks of the chat have ended. */
  run<T>(chatId: unknown, kind: 'history', task: () => T | Promise<T>): Promise<T | StalePage>;
  run<T>(chatId: unknown, kind: 'delete' | 'read' | (string & {}), task: () => T | Promise<T>): Promise<T>;
  run<T>(chatId: unknown, kind: string, task: () => T | Promise<T>): Promise<T | StalePage> {
    const chat = this.chatOf(chatId);
    const runInTurn = kind === 'delete' ? this.deletion(chat, task) : this.request(chat, kind, task);
    const result = chat.tail.then(runInTurn);
    chat.tail = result.catch(() => {});
    return result;
  }

  /** True while a deletion in the chat waits or runs. */
  deleting(chatId: unknown): boolean {
    return (this.chats.get(asText(chatId))?.deletions ?? 0) > 0;
  }

  tombstone(chatId: unknown, msgId: unknown, at?: number | null): void {
    const id = asText(msgId);
    if (!id) return;
    const { tombstones } = this.chatOf(chatId);
    tombstones.set(id, Number(at) || this.now());
    keepNewest(tombstones, TOMB_MAX);
  }

  isTombstoned(chatId: unknown, msgId: unknown): boolean {
    const tombstones = this.chats.get(asText(chatId))?.tombstones;
    const at = tombstones?.get(asText(msgId));
    if (at === undefined) return false;
    if (this.isLive(at)) return true;
    tombstones?.delete(asText(msgId));
    return false;
  }

  filterPage<T>(
    chatId: unknown,
    rows: readonly T[] | null | undefined,
    idOf: (row: T) => unknown = idOfRow,
  ): T[] {
    return (rows ?? []).filter((row) => !this.isTombstoned(chatId, idOf(row)));
  }

  toJSON(): SavedTombstones {
    const live = [...this.chats].map(
      ([chatId, { tombstones }]) => [chatId, [...tombstones].filter(([, at]) => this.isLive(at))] as const,
    );
    return Object.fromEntries(live.filter(([, tombstones]) => tombstones.length > 0));
  }

  private deletion<T>(chat: Chat, task: () => T | Promise<T>): () => Promise<T> {
    chat.deletions++;
    chat.generation++;
    return async () => {
      try {
        return await task();
      } finally {
        chat.deletions--;
      }
    };
  }

  private request<T>(chat: Chat, kind: string, task: () => T | Promise<T>): () => Promise<T | StalePage> {
    return async () => {
      const { generation } = chat;
      const value = await task();
      return kind === 'history' && chat.generation !== generation ? { stale: true } : value;
    };
  }

  private isLive(at: number): boolean {
    return this.now() - at <= TOMB_TTL_MS;
  }

  private chatOf(chatId: unknown): Chat {
    const id = asText(chatId);
    const known = this.chats.get(id);
    if (known) return known;
    const chat: Chat = { tail: Promise.resolve(), deletions: 0, generation: 0, tombstones: new Map() };
    this.chats.set(id, chat);
    return chat;
  }
}
