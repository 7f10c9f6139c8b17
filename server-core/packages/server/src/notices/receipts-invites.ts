/** Receipts for senders, and invitations into rooms. */
import { asText, type Fields, fieldsOf, textsOf } from '@tarvesk/wire';
import { roomDomainOf } from '../federation/index.ts';
import { createJoinedReceipts, type Receipt } from './joined-receipts.ts';
import type { NoticeParts } from './types.ts';

export function createReceiptsInvites({ store, live, delivery, rules, routeAway, now }: NoticeParts) {
  // A "server" receipt may be lost: the recipient's devices soon send another one.
  const joined = createJoinedReceipts((receipt) =>
    routeAway(receipt.to, 'receipt', receipt, { isAfterthought: receipt.status !== 'server' }),
  );

  async function deliverReceipt({ to, from, msgIds, status, at, dev }: Fields): Promise<void> {
    if (delivery.recipientGone(String(to))) return;
    const record = {
      from: String(from),
      msgIds: textsOf(msgIds),
      status: asText(status),
      at: typeof at === 'number' ? Math.min(at, now()) : now(),
      ...(typeof dev === 'string' && dev && dev.length <= 64 ? { dev } : undefined),
    };
    const qid = await store._together(() => store.pushReceipt(String(to), record));
    live.notifyEvent(String(to), { type: 'receipt', ...record, qid });
  }

  function deliverInvite(userId: string, room: object): void {
    if (delivery.recipientGone(userId)) return;
    const { id, owner } = fieldsOf(room);
    if (typeof id === 'string' && !rules.isOurDomain(roomDomainOf(id, rules.domain))) {
      store.setAwayPlace(userId, id, 'in', owner);
      store.noteAwayPeriod(userId, fieldsOf(room));
    }
    const qid = store.pushInvite(userId, room);
    live.notifyEvent(userId, { type: 'invited', room, qid });
  }

  return {
    deliverReceipt,
    async routeReceipt(receipt: Receipt) {
      const to = String(receipt.to);
      if (rules.isLocal(to)) await deliverReceipt({ ...receipt });
      else await joined.send(String(rules.domainOf(to)), receipt);
    },
    /** To be awaited before the homeserver ends, so that no receipt is lost. */
    receiptsSettled: joined.settled,
    deliverInvite,
    /** `by` is the user who invites. The invited user's homeserver asks whether that is allowed. */
    async routeInvite(userId: string, room: object, by?: string) {
      if (!(await routeAway(userId, 'invite', { userId, room, by }, { isAfterthought: true })))
        deliverInvite(userId, room);
    },
  };
}
