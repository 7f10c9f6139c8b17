/** Tells a sender's devices what became of a direct message that could not reach another server. */
import type { Envelope, GoneCode } from '@tarvesk/wire';
import { queuedAs } from '../realtime/frames.ts';
import { isServiceEnvelope } from './service-envelope.ts';
import type { DeliveryFate, DeliveryOptions } from './types.ts';

export function createFate({ store, live, rules, now }: DeliveryOptions) {
  return {
    dlvNotify(envelope: Envelope, state: DeliveryFate, code?: GoneCode) {
      const { from, to, msgId, roomId, selfsync } = envelope;
      if (!from || !msgId || roomId || from === to || selfsync) return;
      if (isServiceEnvelope(envelope) || !rules.isLocal(from)) return;
      const record = { peer: to, msgIds: [msgId], state, ...(code && { code }), at: now() };
      const qid = queuedAs(() => store.pushDlv(from, record));
      live.notifyEvent(from, { type: 'dlv', ...record, qid });
    },
  };
}
