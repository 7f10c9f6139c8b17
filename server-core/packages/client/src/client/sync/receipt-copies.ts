/** Notes in the user's history that texts were read: devices that sign in later hear of no older receipts. */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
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
      const read = textsOf(msgIds);
      if (read.every((id) => copied.has(`${peer}|${id}`))) return;
      for (const id of read) copied.add(`${peer}|${id}`);
      keepNewest(copied, MAX_REMEMBERED);
      // Each own device hears of the receipt: with one id for all, the homeserver keeps the first note.
      const msgId = bytesToHex(sha256(utf8(`read|${peer}|${read}`))).slice(0, 16);
      await c.sync.broadcast(
        { t: 'sync-receipt', peer, msgIds: read, status: 'read', at: at || c.nowMs() },
        { ...c.sync.spOf(peer), msgId },
      );
    },
  };
}
