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

  /** A live message that would overtake others, or come faster than the host stores, is left to the inbox. */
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
      // To a device that confirms nothing, no frame tells of a longer backlog: copies by own devices count towards the burst as
      // well.
      const isOwn = Boolean(selfsync) && from === c.userId && c.delivery.acknowledges();
      // Keys come at once, since messages in the inbox may wait for them. A copy that names a chat must not overtake the message
      // that it changes.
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
      // Without acknowledgements the homeserver has forgotten the edit as soon as it was sent.
      const mayLeave = c.delivery.acknowledges();
      if (mustWait(row.seq) && mayLeave) {
        c.link.leaveToInbox();
        return;
      }
      // The edit came before its message, which the homeserver now takes for a repetition: no other frame brings it.
      if (row.envelope.ek && isNext(row.seq) && row.seq > c.cursor) {
        c.delivery.takeRow({ ...row, at: row.at ?? c.nowMs() });
      }
      if (mayLeave && c.delivery.gaps.isOpen('edit')) c.link.leaveToInbox('edit');
      else c.delivery.takeEdit(row.envelope, numberOr(frame.qid, 0));
      if (isNext(row.seq)) c.delivery.position.advance(row.seq);
    },
  } satisfies Partial<FrameTable>;
}
