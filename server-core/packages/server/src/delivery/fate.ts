/** Tells a sender's devices what became of a direct message that could not reach another server. */
import type { Envelope, GoneCode } from '@tarvesk/wire';
import type { Live } from '../realtime/index.ts';
import type { Rules } from '../rules.ts';
import type { Store } from '../store/index.ts';
import { isServiceEnvelope } from './service-envelope.ts';
import type { DeliveryFate } from './types.ts';

export interface FateOptions {
  store: Pick<Store, 'pushDlv'>;
  live: Pick<Live, 'notifyEvent'>;
  rules: Pick<Rules, 'isLocal'>;
  now: () => number;
}

export function createFate({ store, live, rules, now }: FateOptions) {
  return {
    dlvNotify(envelope: Envelope, state: DeliveryFate, code?: GoneCode) {
      const { from, to, msgId, roomId, selfsync } = envelope;
      if (!from || !msgId || roomId || from === to || selfsync) return;
      if (isServiceEnvelope(envelope) || !rules.isLocal(from)) return;
      const record = { peer: to, msgIds: [msgId], state, ...(code && { code }), at: now() };
      let qid: number | null = null;
      try {
        qid = store.pushDlv(from, record);
      } catch {
        // The devices that are connected can still be told.
      }
      live.notifyEvent(from, { type: 'dlv', ...record, qid });
    },
  };
}
