/** Receipts for senders, and invitations into rooms. */
import { textsOf } from '@tarvesk/wire';
import type { Delivery } from '../delivery/index.ts';
import type { Live } from '../realtime/index.ts';
import type { Store } from '../store/index.ts';
import type { RouteAway } from './route.ts';
import type { Notices } from './types.ts';

export interface ReceiptsInvitesNeeds {
  store: Pick<Store, '_together' | 'pushReceipt' | 'pushInvite'>;
  live: Pick<Live, 'notifyEvent'>;
  delivery: Pick<Delivery, 'recipientGone'>;
  routeAway: RouteAway;
  now: () => number;
}

type Operations = Pick<Notices, 'deliverReceipt' | 'routeReceipt' | 'deliverInvite' | 'routeInvite'>;

export function createReceiptsInvites({
  store,
  live,
  delivery,
  routeAway,
  now,
}: ReceiptsInvitesNeeds): Operations {
  const deliverReceipt: Notices['deliverReceipt'] = async ({ to, from, msgIds, status, at, dev }) => {
    if (delivery.recipientGone(String(to))) return;
    const record = {
      from: String(from),
      msgIds: textsOf(msgIds),
      status: String(status),
      at: typeof at === 'number' ? Math.min(at, now()) : now(),
      ...(typeof dev === 'string' && dev && dev.length <= 64 ? { dev } : undefined),
    };
    const qid = await store._together(() => store.pushReceipt(String(to), record));
    live.notifyEvent(String(to), { type: 'receipt', ...record, qid });
  };

  const deliverInvite: Notices['deliverInvite'] = (userId, room) => {
    if (delivery.recipientGone(userId)) return;
    const qid = store.pushInvite(userId, room);
    live.notifyEvent(userId, { type: 'invited', room, qid });
  };

  return {
    deliverReceipt,
    async routeReceipt(receipt) {
      if (!(await routeAway(String(receipt.to), 'receipt', receipt))) await deliverReceipt(receipt);
    },
    deliverInvite,
    async routeInvite(userId, room, by) {
      if (!(await routeAway(userId, 'invite', { userId, room, by }))) deliverInvite(userId, room);
    },
  };
}
