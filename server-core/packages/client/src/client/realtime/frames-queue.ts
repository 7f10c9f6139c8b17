/** Items of the homeserver's durable queues as they come over the live link. */
import type { Fields, QueueKind } from '@tarvesk/wire';
import { askOnce } from '../delivery/questions.ts';
import {
  accountEvent,
  convPurgeEvent,
  deletionEvent,
  invitedEvent,
  receiptEvent,
} from '../delivery/records.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { FrameTable } from './frames.ts';

export function queueFrames(c: Client) {
  /** Behind a queue that was cut off, a newer id would acknowledge what never came. */
  function register(kind: QueueKind, frame: Fields, p: unknown): void {
    c.delivery.trackQueued(kind, c.delivery.position.takeQueued(kind) ? frame : {}, p);
    if (c.delivery.position.isQueueCut(kind)) c.link.leaveToInbox();
  }

  const queued =
    (kind: QueueKind, toEvent: (frame: Fields) => ClientEvent) =>
    (frame: Fields): void =>
      register(
        kind,
        frame,
        askOnce(c, kind, frame.qid, () => c.delivery.emit(toEvent(frame))),
      );
  const login = queued('login', (frame) => c.delivery.loginEvent(frame));

  return {
    receipt(frame) {
      const event = receiptEvent(frame);
      register('receipt', frame, c.delivery.emit(event));
      void c.sync.copyReceipt(event.from, event.msgIds, event.status, event.at);
    },
    delete: queued('deletion', deletionEvent),
    'conv-purge': queued('convpurge', convPurgeEvent),
    invited: queued('invite', ({ room }) => invitedEvent(room)),
    dlv: queued('dlv', (frame) => c.delivery.reportEvent(frame)),
    legacy: queued('legacy', (frame) => c.delivery.legacyEvent(frame)),
    account: queued('account', accountEvent),
    'oauth-login': login,
    'oauth-site': login,
  } satisfies Partial<FrameTable>;
}
