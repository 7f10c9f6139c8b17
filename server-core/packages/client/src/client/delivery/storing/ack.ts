/** Tells the homeserver what this device has stored, and where the next connection starts. */
import { errorMessage } from '@tarvesk/basics';
import { CLIENT } from '@tarvesk/wire';
import { statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import type { Delivery } from '../types.ts';

const PATH = `${CLIENT}ack`;

export function acknowledging(c: Client): Pick<Delivery, 'sendAck' | 'acknowledges' | 'firstWanted'> {
  let sentSignature = '';

  return {
    acknowledges: () => Boolean(c.deviceId && c.persistHook),
    firstWanted: () => (c.delivery.acknowledges() ? (c.ackSeq ?? c.cursor) : c.cursor),

    sendAck() {
      const { unknownPaths } = c.link.connection;
      if (!c.delivery.acknowledges() || unknownPaths.has(PATH)) return;
      const seq = c.ackSeq ?? 0;
      const q = { ...c.qack };
      const signature = JSON.stringify([seq, q]);
      if (signature === sentSignature) return;
      c._post(PATH, { device: c.deviceId, seq, q }).then(
        (reply) => {
          sentSignature = signature;
          c.delivery.position.compare(reply, q);
        },
        (error: unknown) => {
          // After any other failure the next commit acknowledges again.
          if (statusOf(error) === 404 && errorMessage(error).endsWith(': 404')) unknownPaths.add(PATH);
        },
      );
    },
  };
}
