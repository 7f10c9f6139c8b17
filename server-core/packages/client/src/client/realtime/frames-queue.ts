/** Items of the homeserver's durable queues as they come over the live link. */
import type { Fields, QueueKind } from '@tarvesk/wire';
import { convPurgeEvent, deletionEvent, invitedEvent, receiptEvent } from '../delivery/records.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { FrameTable } from './frames.ts';

type Needs = Pick<
  Client,
  | '_dlvEvent'
  | '_emit'
  | '_fanoutReceipt'
  | '_leaveToInbox'
  | '_legacyEvent'
  | '_loginEvent'
  | '_trackQ'
  | 'position'
>;

export function queueFrames(c: Needs) {
  /** Behind a queue that was cut off, a newer id would acknowledge what never came. */
  function register(kind: QueueKind, frame: Fields, p: unknown): void {
    c._trackQ(kind, c.position.takeQueued(kind) ? frame : {}, p);
    if (c.position.isQueueCut(kind)) c._leaveToInbox();
  }

  const queued =
    (kind: QueueKind, toEvent: (frame: Fields) => ClientEvent) =>
    (frame: Fields): void =>
      register(kind, frame, c._emit(toEvent(frame)));
  const login = queued('login', (frame) => c._loginEvent(frame));

  return {
    receipt(frame) {
      const event = receiptEvent(frame);
      register('receipt', frame, c._emit(event));
      void c._fanoutReceipt(event.from, event.msgIds, event.status, event.at);
    },
    delete: queued('deletion', deletionEvent),
    'conv-purge': queued('convpurge', convPurgeEvent),
    invited: queued('invite', ({ room }) => invitedEvent(room)),
    dlv: queued('dlv', (frame) => c._dlvEvent(frame)),
    legacy: queued('legacy', (frame) => c._legacyEvent(frame)),
    'oauth-login': login,
    'oauth-site': login,
  } satisfies Partial<FrameTable>;
}
