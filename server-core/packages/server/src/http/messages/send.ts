/** Where a client posts a message: one envelope for each device of the recipient. */
import { errorMessage } from '@tarvesk/platform';
import type { Envelope, Fields } from '@tarvesk/wire';
import type { DeliveryResult } from '../../delivery/index.ts';
import type { Services } from '../../services.ts';
import { post, Reply, type Route, refuse } from '../route.ts';
import { isBarred, NOT_IN_ROOM } from './room-test.ts';

type Needs = Pick<Services, 'rooms' | 'rules' | 'delivery' | 'log'>;

export const sendRoutes = ({
  rooms,
  log,
  rules: { domainOf },
  delivery: { deliver, goneStatus, goneBody },
}: Needs): Route[] => {
  const isAddressed = (fields: Fields): fields is Envelope =>
    typeof fields.to === 'string' && Boolean(domainOf(fields.to));

  function notDelivered(error: unknown): DeliveryResult {
    log(`доставка: ${errorMessage(error)}`);
    return { delivered: false };
  }

  return [
    post('send', 'user', async ({ userId, body }) => {
      const envelope = await body();
      if (!isAddressed(envelope)) return refuse(400, 'Неверный получатель');
      envelope.from = userId;
      if (isBarred(rooms, envelope, userId)) return refuse(403, NOT_IN_ROOM);

      const result = await deliver(envelope).catch(notDelivered);
      const { delivered, queued = false, gone, deletedAt, diedOn, stale, since } = result;
      const msgId = envelope.msgId ?? null;
      if (gone && !envelope.roomId) {
        const { error, code } = goneBody(envelope.to, gone);
        return new Reply(goneStatus(gone), { error, code, msgId, deletedAt, diedOn });
      }
      return { ok: true, msgId, delivered, queued, ...(stale && { stale, since }), gone };
    }),
  ];
};
