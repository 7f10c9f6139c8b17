/** The auto-delete period that both sides of a direct chat share. The homeservers hold it, and delete by it themselves. */
import { type ErrorCode, errorMessage, joinedAfresh } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto';
import { CLIENT, type Fields, isFields, listOf, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import { DELETE_CHAT_PATH } from '../net/paths.ts';
import { told } from '../net/request-error.ts';
import { type KnownChat, listable } from '../purge/known-chat.ts';
import type { Client } from '../types/client.ts';
import type { DmRetention } from '../types/state.ts';

export type RetentionResult =
  | ({ ok: true; peer: string; msgId?: string } & DmRetention)
  /** `denied`: the peer has switched auto-delete on, and only the peer may change it. */
  | { error: string; code?: ErrorCode; denied?: boolean };

export interface RetentionNotice {
  ttl?: unknown;
  by?: string | null;
  at?: number | null;
  /** The notice comes from another device of the user, and not from the peer. */
  isOwn?: boolean;
}

export interface AutoDeleteMembers {
  /**
   * Sets the period of a chat by its name. An empty one switches auto-delete off, and then either side may set it. When
   * both sides choose at once, the shorter period counts.
   */
  setDmRetention(peer: string, ttl?: string): Promise<RetentionResult>;
  getDmRetention(peer: string): DmRetention | null;
  canSetDmRetention(peer: string): boolean;
  /**
   * Deletes messages that are past the period from the user's homeserver, and their files from both homeservers. The
   * host finds them.
   */
  expireMessages(peer: string, expired?: KnownChat): Promise<Fields>;
  /** Reads the periods of all chats from the homeserver. False when it gave no answer. */
  loadDmRetention(): Promise<boolean>;
}

export interface Chats {
  noteRetention(peer: string | null, notice: RetentionNotice): void;
}

const recordIn = ({ ttl, owner, at }: Fields, otherwiseAt: number): DmRetention => ({
  ttl: textOr(ttl, ''),
  owner: nonEmpty(owner),
  at: numberOr(at, otherwiseAt),
});

export function autoDelete(c: Client): AutoDeleteMembers & { chats: Chats } {
  const held = (peer: string): DmRetention | null =>
    (Object.hasOwn(c.dmRetention, peer) && c.dmRetention[peer]) || null;
  const hold = (peer: string, record: DmRetention): void => {
    c.dmRetention[peer] = record;
  };
  /** Whether the host was told all periods since its start. It may forget them when it ends. */
  let isHostTold = false;
  const isOwned = (record: DmRetention | null): boolean => Boolean(record?.ttl && record.owner === c.userId);

  /** Sends a notice into the chat, so that the screens of both sides say who set which period. */
  async function tell(peer: string, { ttl, at }: DmRetention): Promise<string | undefined> {
    const notice = { t: 'sys', sys: 'retention', ttl, by: c.userId, at } as const;
    const sent = await c.messages.sendObject(peer, { ...notice }, { mustArrive: true }).catch(() => null);
    const msgId = sent?.msgId ?? randomHex(8);
    await c.sync.copySent(peer, { ...notice, msgId });
    return sent?.msgId;
  }

  const loadDmRetention = joinedAfresh(async () => {
    try {
      const { retention } = await c._get(`${CLIENT}dm-retention`);
      for (const entry of listOf(retention).filter(isFields)) {
        const peer = nonEmpty(entry.peer);
        const record = recordIn(entry, 0);
        const known = peer && held(peer);
        const { at = 0 } = known || {};
        // A period that is dated in the future was set by a wrong clock. It gives way, or it would keep the true one
        // out for ever.
        if (!peer || (at > record.at && at <= c.nowMs())) continue;
        // A period that hasn't changed is no news for the host: each notice of a peer has the periods of all chats read
        // again.
        const isSame = known && known.ttl === record.ttl && known.owner === record.owner && at === record.at;
        if (isHostTold && isSame) continue;
        hold(peer, record);
        c.delivery.emit({ kind: 'retention-state', peer, ...record, _self: true });
      }
      isHostTold = true;
      return true;
    } catch {
      return false;
    }
  });

  /** A peer's notice can't replace a period that the user has set, nor name another user or a time in the future. */
  const isCredible = (peer: string, { by, at, isOwn }: RetentionNotice): boolean =>
    isOwn || ((by || peer) === peer && !isOwned(held(peer)) && (at ?? 0) <= c.nowMs());

  return {
    loadDmRetention,
    getDmRetention: held,

    canSetDmRetention(peer) {
      const record = held(peer);
      return !record?.ttl || !record.owner || isOwned(record);
    },

    async setDmRetention(peer, ttl = '') {
      if (!peer || peer === c.userId) return { error: 'нет пира' };
      let reply: Fields;
      try {
        reply = await c._post(`${CLIENT}conversation/retention`, { peer, ttl });
      } catch (error) {
        return { ...told(error), denied: /403|собеседник/i.test(errorMessage(error)) };
      }
      const record = recordIn(reply, c.nowMs());
      hold(peer, record);
      const msgId = await tell(peer, record);
      await c.delivery.commits.saved();
      return { ok: true, peer, ...record, ...(msgId && { msgId }) };
    },

    chats: {
      noteRetention(peer, notice) {
        if (!peer || peer === c.userId) return;
        // The homeserver knows which period counts when both sides have chosen one.
        void loadDmRetention();
        const { at } = notice;
        if ((at && at < (held(peer)?.at ?? 0)) || !isCredible(peer, notice)) return;
        const ttl = textOr(notice.ttl, '');
        hold(peer, { ttl, owner: ttl ? notice.by || peer : null, at: at || c.nowMs() });
      },
    },

    async expireMessages(peer, expired = {}) {
      const { msgIds, mediaIds, driveChunks } = listable(expired);
      if (!peer || peer === c.userId || msgIds.length + mediaIds.length === 0)
        return { ok: true, removed: 0 };
      try {
        const reply = await c._post(DELETE_CHAT_PATH, { peer, msgIds, mediaIds, more: true });
        await c.driveForget(driveChunks);
        return reply;
      } catch (error) {
        return told(error);
      }
    },
  };
}
