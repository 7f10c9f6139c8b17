/** The auto-delete period of a direct chat. Both people share it, and the homeserver of each keeps it. */
import type { SQLOutputValue } from '@tarvesk/platform';
import { retentionSeconds } from '../../retention.ts';
import { reading } from '../database/columns.ts';
import { num, type StoreCore, statedTime, text } from '../database/core.ts';
import { chatRecords } from './chat-records.ts';

const COLUMNS = {
  /** The name of the period. Empty while auto-delete is off. */
  ttl: text,
  /** The user who has switched auto-delete on. Only this user may change it. */
  owner: (userId: SQLOutputValue | undefined) => text(userId) || null,
  at: num,
};
const toRetention = reading(COLUMNS);
export type DmRetention = ReturnType<typeof toRetention>;
const ofPeer = reading({ peer: String, ...COLUMNS });

export const allRetentions = (core: StoreCore, userId: string) =>
  chatRecords(core, 'dm_retention', userId, ofPeer);

interface RetentionChange {
  ttl: string;
  /** The user who makes the change, also when it switches auto-delete off. */
  owner: string;
  at?: number;
}

interface Wish {
  readonly by: string;
  readonly ttl: string;
}

/** Both people may choose a period before they hear of each other. Then the shorter one holds, on both homeservers. */
function comesFirst(a: Wish, b: Wish): boolean {
  if (!a.ttl || !b.ttl) return Boolean(a.ttl);
  const [ours, theirs] = [retentionSeconds(a.ttl), retentionSeconds(b.ttl)];
  return ours === theirs ? a.by < b.by : ours < theirs;
}

export function dmRetentionOps(core: StoreCore) {
  const find = (userId: string, peer: string) =>
    core._get`SELECT ttl, owner, at, peerAt, other FROM dm_retention WHERE userId = ${userId} AND peer = ${peer}`;

  return {
    dmRetention(userId: string, peer: string): DmRetention | null {
      const row = find(userId, peer);
      return row ? toRetention(row) : null;
    },

    dmRetentionAll: (userId: string) => allRetentions(core, userId),

    /**
     * While a period is on, only its owner may change it. What the peer has chosen meanwhile holds once it is off. A
     * change that arrives late doesn't replace a newer one.
     */
    setDmRetention(
      userId: string,
      peer: string,
      change: RetentionChange,
    ): { ok: boolean; current: DmRetention } {
      const { ttl, owner } = change;
      const at = statedTime(core, change.at) || core.now();
      const row = find(userId, peer);
      const stored = row ? toRetention(row) : { ttl: '', owner: null, at: 0 };
      const storedAt = statedTime(core, stored.at);
      const isOthers = Boolean(stored.ttl && stored.owner && stored.owner !== owner);
      const byPeer = owner === peer;
      const peerAt = statedTime(core, num(row?.peerAt));
      if (byPeer ? at < peerAt : isOthers || at < storedAt) return { ok: false, current: stored };

      const wish = { by: owner, ttl };
      const other = {
        by: byPeer ? userId : peer,
        ttl: isOthers ? stored.ttl : text(row?.other),
      };
      const [first, second] = comesFirst(other, wish) ? [other, wish] : [wish, other];
      // Devices ignore a change that is older than the one they know, so the time never goes back.
      const current = {
        ttl: first.ttl,
        owner: first.ttl ? first.by : null,
        at: Math.max(at, storedAt),
      };
      core._run`INSERT OR REPLACE INTO dm_retention (userId, peer, ttl, owner, at, peerAt, other)
        VALUES (${userId}, ${peer}, ${current.ttl}, ${current.owner}, ${current.at}, ${byPeer ? at : peerAt},
          ${second.ttl})`;
      return { ok: true, current };
    },
  };
}
