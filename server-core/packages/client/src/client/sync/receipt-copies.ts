/** Copies read receipts to the other own devices: the homeserver hands each receipt to one of them only. */
import { textsOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { OwnDeviceSync } from './types.ts';

const MAX_REMEMBERED = 500;
const FORGET_AT_ONCE = 200;

export function receiptCopies(c: Client): Pick<OwnDeviceSync, 'copyReceipt'> {
  const copied = new Set<string>();

  return {
    async copyReceipt(peer, msgIds, status, at) {
      // A "received" receipt comes for every message: copying those would flood the account during catch-up.
      if (!peer || peer === c.userId || status !== 'read') return;
      const fresh = textsOf(msgIds).filter((msgId) => {
        const key = `${peer}|${msgId}`;
        return !copied.has(key) && copied.add(key);
      });
      if (fresh.length === 0) return;
      while (copied.size > MAX_REMEMBERED)
        for (const key of [...copied].slice(0, FORGET_AT_ONCE)) copied.delete(key);
      await c.sync.broadcast(
        { t: 'sync-receipt', peer, msgIds: fresh, status: 'read', at: at || c.nowMs() },
        c.sync.spOf(peer),
      );
    },
  };
}
