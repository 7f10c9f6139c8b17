/** Edits of sent messages. The recipient's homeserver checks each of them. */
import { AppError, HOUR_MS } from '@tarvesk/basics';
import { EDIT_WINDOW_MS, type Envelope, FEDERATION, numberOr } from '@tarvesk/wire';
import type { DeliveryResult } from '../delivery/index.ts';
import { chatOf } from '../store/index.ts';
import { assertNotLost } from './route.ts';
import type { NoticeParts } from './types.ts';

/** An edit counts as no older than this. One that claims an earlier time could get round the time limit for edits. */
const LONGEST_WAY_MS = 30 * 86_400_000;

export function assertEditable(sentAt: number, now: number): void {
  if (now - sentAt <= EDIT_WINDOW_MS) return;
  const text = `Окно редактирования (${EDIT_WINDOW_MS / HOUR_MS}ч) истекло`;
  throw new AppError(text, { status: 403, code: 'edit-too-late' });
}

export function createEdits(needs: NoticeParts) {
  const { store, live, rules, delivery, federationPost, now } = needs;

  /**
   * Whether the recipient has the message in the room. Then its author may edit it, even if the two have blocked each
   * other since.
   */
  const isRead = (edit: Envelope): boolean =>
    Boolean(edit.roomId) && store.originalAt(edit, { userId: edit.to, isRoomBound: true }) !== null;

  /**
   * Whether the edit is dropped. Devices show an edit of an unknown message as a new one, so an author whom the
   * recipient has blocked can't send edits either.
   */
  const isUnwelcome = (edit: Envelope, byRoom: boolean): boolean =>
    delivery.recipientGone(edit.to) !== null ||
    (delivery.isUnwelcome(edit, byRoom) && !isRead(edit)) ||
    store.isPurged(edit.to, edit.msgId, chatOf(edit.to, edit), edit);

  /**
   * Whether the author may edit the message. Senders choose message ids, so author and room must be the same as in the
   * stored message. Copies for the author's own devices name no room.
   */
  function mayEdit(edit: Envelope, msgId: string, isRoomBound: boolean, editedAt: number): boolean {
    const isHeld = store.hasMessageAnyDevice(edit.to, msgId);
    const sentAt = store.originalAt(edit, { userId: isHeld ? edit.to : null, isRoomBound });
    if (sentAt === null) return !isHeld && !store.isMessageKnown(msgId);
    const latest = store.lastEditAt(edit.to, edit);
    // The last edit may have a time in the future, from a wrong clock. It must not keep out all later ones.
    if (latest <= now() && editedAt < latest) return false;
    const writtenAt = Math.max(editedAt, now() - LONGEST_WAY_MS);
    return edit.to === edit.from || writtenAt - sentAt <= EDIT_WINDOW_MS;
  }

  /** Whether somebody who is not in the room would bring a message into it by this edit. */
  const isFromOutside = async (edit: Envelope, byRoom?: boolean): Promise<boolean> =>
    !isRead(edit) && delivery.isOutsider(edit, byRoom);

  /** Stores an edit for a user of this homeserver. `roomBound`: the room's homeserver has sent it, not the author's. */
  function editLocal(edit: Envelope, { roomBound = false } = {}): boolean {
    const { to, msgId, toDevice } = edit;
    const editedAt = Math.min(now(), numberOr(edit.editedAt, now()));
    if (!msgId || isUnwelcome(edit, roomBound) || !mayEdit(edit, msgId, roomBound, editedAt)) return false;
    // The time is stored with the message. So an older edit that arrives later is recognised.
    const envelope = { ...edit, editedAt };
    const roomId = envelope.roomId || null;
    const { seq } = store.editMessage(to, { roomId, envelope });
    const record = { msgId, roomId, envelope, seq };
    const qid = store.pushEdit(to, record);
    live.notifyEvent(to, { type: 'edit', ...record, qid }, toDevice);
    return true;
  }

  return {
    editLocal,
    isFromOutside,
    /** Fails when the edit could neither be stored nor queued for another homeserver. */
    async deliverEdit(envelope: Envelope): Promise<DeliveryResult> {
      if (rules.isLocal(envelope.to)) {
        if (await isFromOutside(envelope)) return { delivered: true };
        // A refused edit looks like an accepted one, since a refusal would tell something about the recipient.
        editLocal(envelope);
        return { delivered: true };
      }
      const domain = rules.domainOf(envelope.to);
      if (!domain) return { delivered: false };
      const sent = await federationPost(domain, `${FEDERATION}edit`, envelope);
      assertNotLost(sent);
      const { ok, ...result } = sent;
      return { ...result, delivered: ok };
    },
  };
}
