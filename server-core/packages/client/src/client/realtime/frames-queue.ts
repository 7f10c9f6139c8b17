/** Items of the homeserver's durable queues as they come over the live link. */
import { type Fields, fieldsOf, numberOr, type QueueKind } from '@tarvesk/wire';
import { askOnce } from '../delivery/questions.ts';
import { EVENTS } from '../delivery/records.ts';
import type { Client } from '../types/client.ts';
import type { FrameTable } from './frames.ts';

export function queueFrames(c: Client) {
  /** Confirms an item. Its id confirms all earlier ones as well, so it isn't named while some of them are missing. */
  function register(kind: QueueKind, frame: Fields, p: unknown): void {
    const isInOrder = c.delivery.gaps.takeLive(kind);
    c.delivery.track({ qkind: kind, qid: isInOrder ? numberOr(frame.qid, 0) : 0, p });
    if (isInOrder && c.delivery.gaps.isOpen(kind)) c.link.leaveToInbox(kind);
  }

  const queued =
    (kind: keyof typeof EVENTS, recordOf = (frame: Fields) => frame) =>
    (frame: Fields): void =>
      register(
        kind,
        frame,
        askOnce(c, kind, frame.qid, () => c.delivery.emit(EVENTS[kind](recordOf(frame), c))),
      );
  return {
    receipt: queued('receipt'),
    delete: queued('deletion'),
    'conv-purge': queued('convpurge'),
    invited: queued('invite', ({ room }) => fieldsOf(room)),
    dlv: queued('dlv'),
    legacy: queued('legacy'),
    account: queued('account'),
    'oauth-login': queued('login'),
    'oauth-site': queued('login'),
  } satisfies Partial<FrameTable>;
}
