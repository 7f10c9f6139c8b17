/** Messages and edits of the live link, up to the point where the inbox has to take over. */
import type { QueueKind } from '@tarvesk/wire';
import { type Fields, numberOr } from '@tarvesk/wire';
import { isLeftToInbox } from '../delivery/positions.ts';
import { spentKeys } from '../delivery/spent-keys.ts';
import { feedRows } from '../feed-rows.ts';
import type { Client } from '../types/client.ts';
import type { FrameTable } from './frames.ts';

type Needs = Pick<
  Client,
  | '_ackMode'
  | '_caughtUp'
  | '_cuN'
  | '_cursorFrozen'
  | '_isSeen'
  | '_leaveToInbox'
  | '_takeEdit'
  | '_takeRow'
  | 'commits'
  | 'cursor'
  | 'missingKeys'
  | 'nowMs'
  | 'position'
  | 'userId'
>;

export function historyFrames(c: Needs) {
  function mustWait(): boolean {
    if (!c._caughtUp) c._cuN++;
    const burst = c._caughtUp ? 0 : c._cuN;
    return isLeftToInbox({
      frozen: c._cursorFrozen,
      full: c.missingKeys.mustPause(),
      burst,
      spent: spentKeys(c),
    });
  }

  return {
    message(frame) {
      const [row] = feedRows([frame]);
      if (!row) return;
      const { selfsync, from, kind } = row.envelope;
      // Without acknowledgements no frame tells of a longer backlog, so every row counts.
      const isOwn = Boolean(selfsync) && from === c.userId && c._ackMode();
      // The inbox may be waiting for this very key.
      const isFree = isOwn || kind === 'ek-share';
      if (!isFree && !c._isSeen(row.envelope) && mustWait()) c._leaveToInbox();
      else c._takeRow(row, { inOrder: !c._cursorFrozen });
    },

    backlog({ more, queue }) {
      // Cut off: newer ids count again once the inbox has brought the whole queue.
      if (typeof queue === 'string') c.position.cutQueue(queue as QueueKind);
      if (more) c._leaveToInbox();
    },

    edit(frame: Fields) {
      const [row] = feedRows([frame]);
      if (!row) return;
      // Without acknowledgements the homeserver has forgotten the edit as soon as it was sent.
      if (mustWait() && c._ackMode()) {
        c._leaveToInbox();
        return;
      }
      // It overtook its message, which the homeserver now takes for a repeat: no other frame brings this row.
      if (row.envelope.ek && !c._cursorFrozen && row.seq > c.cursor) {
        c._takeRow({ ...row, at: row.at ?? c.nowMs() });
      }
      c._takeEdit(row.envelope, numberOr(frame.qid, 0));
      if (!c._cursorFrozen) c.position.advance(row.seq);
    },
  } satisfies Partial<FrameTable>;
}
