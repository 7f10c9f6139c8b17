/** Erases a direct chat on all sides, and takes part when another device or the peer does. */
import { inTurn } from '@tarvesk/basics';
import { type Fields, numberOr } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { forgetWaiting } from '../delivery/waiting.ts';
import { DELETE_CHAT_PATH } from '../net/paths.ts';
import { told } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { EventOf } from '../types/events.ts';
import { type KnownChat, listable } from './known-chat.ts';

type ConvPurge = Partial<Pick<EventOf<'conv-purge'>, 'peer' | 'seq' | 'at'>>;

export interface ErasingMembers {
  /** Erases the chat for both sides and all devices. The answer has `error` when the homeserver did not do it. */
  wipeConversation(peerId: string, known?: KnownChat): Promise<Fields>;
  /**
   * Hosts call it for every "conv-purge" event. `known` lists the files of the messages that the host deletes, never those of
   * messages that were written after the chat was erased.
   */
  applyPurge(event: ConvPurge, known?: Omit<KnownChat, 'msgIds'> | null): Promise<void>;
  /** Only asks the homeserver: this device doesn't note that the chat was erased. */
  deleteConversation(peerId: string | null, msgIds: readonly string[], everyone?: boolean): Promise<Fields>;
}

export function erasing(c: Client): ErasingMembers {
  /** Chats are scanned one after another: a new login may learn of many erased ones at once. */
  const next = inTurn();
  const scanLater = (peer: string): void => void next(() => attempt(() => c.scanPurgeLeftovers(peer)));

  const request = (body: object): Promise<Fields> => c._post(DELETE_CHAT_PATH, body).catch(told);

  return {
    async wipeConversation(peerId, known = {}) {
      if (!peerId || peerId === c.userId) return { error: 'нет пира' };
      const { msgIds, mediaIds, driveChunks } = listable(known);
      forgetWaiting(c, ({ peer }) => peer === peerId);
      const since = c.nowMs();
      const done = request({ peer: peerId, msgIds, mediaIds, everyone: true, v: 2, at: since });
      const own = { since, done };
      c.purge.erasing.set(peerId, own);
      const reply = await done;
      c.purge.setMark(peerId, numberOr(reply.seq, 0), numberOr(reply.at, 0) || own.since);
      if (c.purge.erasing.get(peerId) === own) c.purge.erasing.delete(peerId);
      await c.driveForget(driveChunks);
      scanLater(peerId);
      return reply;
    },

    async applyPurge(event, known) {
      const { peer, seq, at } = event;
      if (!peer) return;
      c.purge.setMark(peer, seq || 0, at || c.nowMs());
      const { mediaIds, driveChunks } = listable(known ?? {});
      await c.driveForget(driveChunks);
      if (mediaIds.length > 0) await request({ peer, msgIds: [], mediaIds, more: true });
      scanLater(peer);
    },

    deleteConversation: (peerId, msgIds, everyone = false) =>
      request({
        peer: peerId || null,
        msgIds: Array.isArray(msgIds) ? msgIds : [],
        everyone: Boolean(everyone),
      }),
  };
}
