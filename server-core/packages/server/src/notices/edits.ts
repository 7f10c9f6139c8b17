/** Edits of sent messages, with the tests that the recipient's server makes for itself. */
import { AppError, HOUR_MS } from '@tarvesk/basics';
import { EDIT_WINDOW_MS, type Envelope, FEDERATION, numberOr } from '@tarvesk/wire';
import type { DeliveryResult } from '../delivery/index.ts';
import { chatOf } from '../store/index.ts';
import { assertNotLost } from './route.ts';
import type { NoticeParts } from './types.ts';

/** No honest edit is on its way for longer, so an older stamp does not open the window again. */
const LONGEST_WAY_MS = 30 * 86_400_000;

export function assertEditable(sentAt: number, now: number): void {
  if (now - sentAt <= EDIT_WINDOW_MS) return;
  const text = `Окно редактирования (${EDIT_WINDOW_MS / HOUR_MS}ч) истекло`;
  throw new AppError(text, { status: 403, code: 'edit-too-late' });
}

export function createEdits(needs: NoticeParts) {
  const { store, live, rules, delivery, federationPost, now } = needs;

  /** What somebody has read in a room its author may still edit, whatever became of the two. */
  const isRead = (edit: Envelope): boolean =>
    Boolean(edit.roomId) && store.originalAt(edit, { userId: edit.to, isRoomBound: true }) !== null;

  /** An edit may arrive as a new copy, so whoever may not write may not edit either. */
  const isUnwelcome = (edit: Envelope, byRoom: boolean): boolean =>
    delivery.recipientGone(edit.to) !== null ||
    (delivery.isUnwelcome(edit, byRoom) && !isRead(edit)) ||
    store.isPurged(edit.to, edit.msgId, chatOf(edit.to, edit), edit);

  /**
   * Senders choose message ids, so the edit must agree with the stored message on its author and its room. Copies for
   * the author's own devices carry no room.
   */
  function mayEdit(edit: Envelope, msgId: string, isRoomBound: boolean, editedAt: number): boolean {
    const isHeld = store.hasMessageAnyDevice(edit.to, msgId);
    const sentAt = store.originalAt(edit, { userId: isHeld ? edit.to : null, isRoomBound });
    if (sentAt === null) return !isHeld && !store.isMessageKnown(msgId);
    const latest = store.lastEditAt(edit.to, edit);
    // Made while a clock was ahead, an edit must not keep out all that follow.
    if (latest <= now() && editedAt < latest) return false;
    const writtenAt = Math.max(editedAt, now() - LONGEST_WAY_MS);
    return edit.to === edit.from || writtenAt - sentAt <= EDIT_WINDOW_MS;
  }

  /** Whether an edit would bring a message into a room from somebody who is not in it. */
  const isFromOutside = (edit: Envelope, byRoom?: boolean): Promise<boolean> =>
    delivery.isOutsider(edit, byRoom, isRead(edit));

  /** `roomBound` is set when only the room's home server vouches for the author. */
  function editLocal(edit: Envelope, { roomBound = false } = {}): boolean {
    const { to, msgId, toDevice } = edit;
    const editedAt = Math.min(now(), numberOr(edit.editedAt, now()));
    if (!msgId || isUnwelcome(edit, roomBound) || !mayEdit(edit, msgId, roomBound, editedAt)) return false;
    // Stays with the copy, so that what was written before it is known to be older whenever it arrives.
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
    /** Fails when the edit is neither stored nor waits for another server. */
    async deliverEdit(envelope: Envelope): Promise<DeliveryResult> {
      if (rules.isLocal(envelope.to)) {
        if (await isFromOutside(envelope)) return { delivered: true };
        // A refused edit looks like an accepted one: the editor learns nothing about the recipient.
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
