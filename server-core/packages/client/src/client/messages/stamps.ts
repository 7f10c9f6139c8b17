/** When a message was written first: a repeated try must not move it in the chats of those who get only that one. */
import { BoundedMap } from '@tarvesk/basics';
import type { Client } from '../types/client.ts';
import type { Messages } from './types.ts';

export interface Stamps {
  /** Now, when the message is new. */
  of(msgId: string): number;
  /** The message is out. */
  settle(msgId: string): void;
  /** Now, but later than every edit of the message that this device knows of: the last one must win. */
  ofEdit(msgId: string): number;
  /** Another own device has edited it. */
  noteEdit(msgId: string, at: number): void;
}

/** What a host has waiting after a long time without a network. */
const MAX = 1000;
/** Edits follow each other within minutes; after that the clocks tell them apart. */
const MAX_EDITS = 1000;

export const stamps = (c: Pick<Client, 'delivery' | 'nowMs' | 'writtenAt'>): Pick<Messages, 'stamps'> => {
  const edits = new BoundedMap<string, number>({ max: MAX_EDITS });

  function noteEdit(msgId: string, at: number): void {
    edits.set(msgId, Math.max(at, edits.get(msgId) ?? 0));
  }

  return {
    stamps: {
      of(msgId) {
        const known = c.writtenAt.get(msgId);
        if (known !== undefined) return known;
        const at = c.nowMs();
        c.writtenAt.set(msgId, at);
        // The host repeats the message also after a crash.
        c.delivery.track({});
        const [oldest] = c.writtenAt.keys();
        if (c.writtenAt.size > MAX && oldest !== undefined) c.writtenAt.delete(oldest);
        return at;
      },
      settle: (msgId) => void c.writtenAt.delete(msgId),
      noteEdit,
      ofEdit(msgId) {
        const at = Math.max(c.nowMs(), (edits.get(msgId) ?? 0) + 1);
        noteEdit(msgId, at);
        return at;
      },
    },
  };
};
