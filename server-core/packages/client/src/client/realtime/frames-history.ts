/** Messages and edits of the live link, up to the point where the inbox has to take over. */
import { type Fields, numberOr, QUEUE_KINDS } from '@tarvesk/wire';
import { LEAP } from '../delivery/storing/reading-position.ts';
import { SPENT_MAX, spentKeys } from '../delivery/storing/spent-keys.ts';
import { feedRows } from '../outside.ts';
import type { Client } from '../types/client.ts';
import type { FrameTable } from './frames.ts';

/** Frames of a burst that are handled at once; the inbox brings the rest in pages with pauses. */
const BURST_MAX = 200;

export function historyFrames(c: Client) {
  const isNext = (seq: number): boolean => !c._cursorFrozen && seq <= c.cursor + LEAP;

  /** Whether a live message is left to the inbox: it would overtake others, or comes faster than the host stores. */
  function mustWait(seq: number): boolean {
    const isBurst = !c.delivery.isCaughtUp && ++c.link.connection.burst > BURST_MAX;
    return isBurst || !isNext(seq) || c.epoch.mustPause() || spentKeys(c) >= SPENT_MAX;
  }

  return {
    message(frame) {
      const [row] = feedRows([frame]);
      if (!row) {
        // The frame is malformed. The inbox confirms it with its page, or it would come for ever.
        c.link.leaveToInbox();
        return;
      }
      const { selfsync, from, kind, sp, roomId } = row.envelope;
      // A device that confirms nothing isn't told of a long backlog. To notice one, it counts copies by own devices as
      // well.
      const isOwn = Boolean(selfsync) && from === c.userId && c.delivery.acknowledges();
      // Keys are taken at once, since messages in the inbox may wait for them. So are notes by own devices, but not
      // those about a chat: they must not overtake the message that they change.
      const isKey = kind === 'ek-share' || (isOwn && !sp && !roomId);
      const isFree = isKey || (isOwn && isNext(row.seq));
      if (!isFree && !c.envelopes.isSeen(row.envelope) && mustWait(row.seq)) c.link.leaveToInbox();
      else c.delivery.takeRow(row, { inOrder: isNext(row.seq) });
    },

    backlog({ more, queue }) {
      if (more) c.link.leaveToInbox(QUEUE_KINDS.find((kind) => kind === queue));
    },

    edit(frame: Fields) {
      const [row] = feedRows([frame]);
      if (!row) return;
      // The inbox can bring the edit again only if this device confirms what it gets. Else the homeserver has forgotten
      // it.
      const mayLeave = c.delivery.acknowledges();
      if (mustWait(row.seq) && mayLeave) {
        c.link.leaveToInbox();
        return;
      }
      // The edit came before its message. The homeserver now takes the message for a repeat, so no other frame brings
      // it.
      if (row.envelope.ek && isNext(row.seq) && row.seq > c.cursor) {
        c.delivery.takeRow({ ...row, at: row.at ?? c.nowMs() });
      }
      if (mayLeave && c.delivery.gaps.isOpen('edit')) c.link.leaveToInbox('edit');
      else c.delivery.takeEdit(row.envelope, numberOr(frame.qid, 0));
      if (isNext(row.seq)) c.delivery.position.advance(row.seq);
    },
  } satisfies Partial<FrameTable>;
}
