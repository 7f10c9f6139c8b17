/** Deletes a message for everyone, on request of a user. */
import { AppError } from '@tarvesk/basics';
import { fieldsOf } from '@tarvesk/wire';
import { userPays } from '../accounts/intake.ts';
import { payerOf } from '../delivery/index.ts';
import { assertNotLost, type DeleteOutcome } from '../notices/index.ts';
import { NO_MESSAGE, type RoomOpResult } from '../room-ops/index.ts';
import type { MessagesNeeds } from './needs.ts';

interface Deletion {
  readonly msgId: string;
  /** The other person of a direct chat. */
  readonly peer: string;
  readonly roomId: string;
}

interface Deleted {
  readonly affected: number;
  /** True when the peer's homeserver was told. */
  readonly forwarded?: true;
  /** The answer of the room, if the message is a post there. */
  readonly post?: RoomOpResult;
}

const notAllowed = () => new AppError('Нет прав удалять это сообщение', { status: 403 });

export const createDeleteMessage = ({ intake, rooms, store, storage, rules, notices }: MessagesNeeds) => {
  function logged(me: string, msgId: string, target: string, outcome: DeleteOutcome): number {
    const affected = 'affected' in outcome ? outcome.affected : 0;
    if (affected)
      store.logDel('msg-delete', { userId: me, target: target || null, n: affected, detail: msgId });
    return affected;
  }

  /**
   * Keeps back a message of which the homeserver has no copy: one may still be on its way from a device of the user.
   * Returns how many scheduled copies were dropped.
   */
  function forbid(me: string, deletion: Deletion): number {
    const { msgId, peer } = deletion;
    intake.needful.take(userPays(me), deletion);
    const scheduled = store.markPurged(me, [msgId], peer || null);
    notices.deliverDeletion(me, { msgId, roomId: null, ...(peer && { peer }) });
    if (peer !== me && rules.isLocal(peer))
      notices.acceptDeletion(peer, { msgId, roomId: null, peer: me }, rules.domainOf(me) ?? '');
    return scheduled;
  }

  /**
   * Deletes a message in a room. The room's homeserver is asked first, since only its journal knows the ids of posts.
   * If the message is no post, each member has a copy of it, and these are deleted.
   */
  async function deleteInRoom(me: string, { msgId, roomId }: Deletion): Promise<Deleted> {
    const post = await rooms.clientRoomOp('channel-delete', me, { roomId, msgId });
    const isGone = post.status === 404 && fieldsOf(post.data).error === NO_MESSAGE;
    if (post.status !== 200 && !isGone) return { affected: 0, post };
    // The user's own files go at once, also those of a message that is still being sent. Other members hear of it from the room's
    // homeserver.
    storage.removeOfMessage(roomId, msgId, me);
    const outcome = notices.performDelete(msgId, me, roomId);
    if (isGone && !outcome.ok) throw notAllowed();
    const affected = logged(me, msgId, roomId, outcome);
    // A note of the deletion is stored even for a user outside the room. So it counts among what he stores.
    if (affected === 0 && isGone) intake.needful.take(payerOf(rules, me), { msgId, roomId });
    store.takeAway(me, msgId, roomId, me);
    return isGone && affected > 0 ? { affected } : { affected, post };
  }

  return {
    async deleteMessage(me: string, deletion: Deletion): Promise<Deleted> {
      const { msgId, peer, roomId } = deletion;
      if (roomId.startsWith('!')) return deleteInRoom(me, deletion);
      const outcome = notices.performDelete(msgId, me, peer || undefined);
      if (!outcome.ok) throw notAllowed();
      const affected = logged(me, msgId, peer, outcome) || forbid(me, deletion);
      if (!peer || rules.isLocal(peer)) return { affected };
      const asked = await notices.askToDelete(peer, msgId, me);
      if (asked) assertNotLost(asked);
      return { affected, forwarded: true };
    },
  };
};
