/** Writes notes into the user's history, such as which messages were read. Devices that sign in later find them there. */
import { createTurns } from '@tarvesk/basics';
import { textsOf } from '@tarvesk/wire';
import { keepNewest } from '../../util/newest.ts';
import type { Client } from '../types/client.ts';
import { sameNoteId } from './same-note.ts';
import type { OwnDeviceSync } from './types.ts';

const MAX_REMEMBERED = 500;
/** How many notes are sent at once. On a slow line more of them would hold up the user's messages. */
const NOTES = { places: 4 };

export function notes(c: Client): Pick<OwnDeviceSync, 'note' | 'copyReceipt'> {
  const copied = new Set<string>();
  const inTurn = createTurns(NOTES);

  return {
    note: (obj, extra) => inTurn([], () => c.sync.broadcast(obj, extra)),

    async copyReceipt(peer, msgIds, status, at) {
      // Only "read" receipts are copied. A "received" one comes for every message: after a night offline there would be
      // hundreds of copies.
      if (!peer || peer === c.userId || status !== 'read') return;
      const read = textsOf(msgIds);
      if (read.every((id) => copied.has(`${peer}|${id}`))) return;
      for (const id of read) copied.add(`${peer}|${id}`);
      keepNewest(copied, MAX_REMEMBERED);
      await c.sync.note(
        { t: 'sync-receipt', peer, msgIds: read, status: 'read', at: at || c.nowMs() },
        { ...c.sync.spOf(peer), msgId: sameNoteId('read', peer, ...read) },
      );
    },
  };
}
