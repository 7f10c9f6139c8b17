/** Notes in the user's history that texts were read: devices that sign in later hear of no older receipts. */
import { textsOf } from '@tarvesk/wire';
import { keepNewest } from '../../util/newest.ts';
import type { Client } from '../types/client.ts';
import { sameNoteId } from './same-note.ts';
import type { OwnDeviceSync } from './types.ts';

const MAX_REMEMBERED = 500;

export function receiptCopies(c: Client): Pick<OwnDeviceSync, 'copyReceipt'> {
  const copied = new Set<string>();

  return {
    async copyReceipt(peer, msgIds, status, at) {
      // A "received" receipt comes for every message: copying those would flood the account during catch-up.
      if (!peer || peer === c.userId || status !== 'read') return;
      const read = textsOf(msgIds);
      if (read.every((id) => copied.has(`${peer}|${id}`))) return;
      for (const id of read) copied.add(`${peer}|${id}`);
      keepNewest(copied, MAX_REMEMBERED);
      await c.sync.broadcast(
        { t: 'sync-receipt', peer, msgIds: read, status: 'read', at: at || c.nowMs() },
        { ...c.sync.spOf(peer), msgId: sameNoteId('read', peer, ...read) },
      );
    },
  };
}
