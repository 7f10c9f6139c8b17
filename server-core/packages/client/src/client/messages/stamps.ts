/** When a message was written first: a repeated try must not move it in the chats of those who get only that one. */
import type { Client } from '../types/client.ts';
import type { Messages } from './types.ts';

export interface Stamps {
  /** Now, when the message is new. */
  of(msgId: string): number;
  /** The message is out. */
  settle(msgId: string): void;
}

/** What a host has waiting after a long time without a network. */
const MAX = 1000;

export const stamps = (c: Pick<Client, 'nowMs' | 'writtenAt'>): Pick<Messages, 'stamps'> => ({
  stamps: {
    of(msgId) {
      const at = c.writtenAt.get(msgId) ?? c.nowMs();
      c.writtenAt.set(msgId, at);
      const [oldest] = c.writtenAt.keys();
      if (c.writtenAt.size > MAX && oldest !== undefined) c.writtenAt.delete(oldest);
      return at;
    },
    settle: (msgId) => void c.writtenAt.delete(msgId),
  },
});
