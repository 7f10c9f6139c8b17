/** Copies read receipts to the other own devices: the homeserver hands each receipt to one of them only. */
import { textsOf } from '@tarvesk/wire';
import { keepNewest } from '../../util/newest.ts';
import type { Client } from '../types/client.ts';
import type { OwnDeviceSync } from './types.ts';

const MAX_REMEMBERED = 500;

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
      keepNewest(copied, MAX_REMEMBERED);
      await c.sync.broadcast(
        { t: 'sync-receipt', peer, msgIds: fresh, status: 'read', at: at || c.nowMs() },
        c.sync.spOf(peer),
      );
    },
  };
}
