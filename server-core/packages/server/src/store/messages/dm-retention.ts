/** The auto-delete period that the two sides of a direct chat share, as this server's user has it. */
import { num, type StoreCore, statedTime } from '../database/core.ts';
import { MAX_CHAT_RECORDS } from '../database/limits.ts';
import { allRetentions, type DmRetention, type PeerRetention, toRetention } from './timed-chats.ts';

interface RetentionChange {
  ttl?: string | null;
  /** Who makes the change, also when switching off. */
  owner?: string | null;
  at?: number;
}

export function dmRetentionOps(core: StoreCore) {
  const find = (userId: string, peer: string) =>
    core._get`SELECT ttl, owner, at, peerAt FROM dm_retention WHERE userId = ${userId} AND peer = ${peer}`;

  /** One homeserver, which could invent all partners, takes no more than a quarter. */
  function isFull(userId: string, peer: string): boolean {
    const { n, own } =
      core._get`SELECT count(*) AS n,
        count(*) FILTER (WHERE substr(peer, instr(peer, ':')) = ${peer.slice(peer.indexOf(':'))}) AS own
        FROM dm_retention WHERE userId = ${userId}` ?? {};
    return num(n) >= MAX_CHAT_RECORDS || num(own) >= MAX_CHAT_RECORDS / 4;
  }

  return {
    dmRetention(userId: string, peer: string): DmRetention | null {
      const row = find(userId, peer);
      return row ? toRetention(row) : null;
    },

    dmRetentionAll: (userId: string): PeerRetention[] => allRetentions(core, userId),

    /**
     * While a period is on, only its owner may change it. Changes by the peer may arrive out of order, after waiting
     * for this server: one that is older than the peer's last is refused.
     */
    setDmRetention(
      userId: string,
      peer: string,
      change: RetentionChange,
    ): { ok: boolean; current: DmRetention } {
      const { ttl = '', owner = null } = change;
      const at = statedTime(core, change.at) || core.now();
      const row = find(userId, peer);
      const stored = row && toRetention(row);
      const byPeer = owner === peer;
      const peerAt = statedTime(core, num(row?.peerAt));
      if (stored && ((stored.ttl && stored.owner && stored.owner !== owner) || (byPeer && at < peerAt))) {
        return { ok: false, current: stored };
      }
      if (!row && byPeer && isFull(userId, peer))
        return { ok: false, current: { ttl: '', owner: null, at: 0 } };
      const current = { ttl: ttl ?? '', owner: ttl ? owner : null, at };
      core._run`INSERT OR REPLACE INTO dm_retention (userId, peer, ttl, owner, at, peerAt)
        VALUES (${userId}, ${peer}, ${current.ttl}, ${current.owner}, ${at}, ${byPeer ? at : peerAt})`;
      return { ok: true, current };
    },
  };
}
