/** Where a client posts a message: one envelope for each device of the recipient. */
import type { Services } from '../../services.ts';
import { post, Reply, type Route } from '../route.ts';

export const sendRoutes = ({ messages, delivery }: Pick<Services, 'messages' | 'delivery'>): Route[] => [
  post('send', 'user', async ({ userId, body }) => {
    const { envelope, result } = await messages.send(userId, await body());
    const { delivered, queued = false, gone, deletedAt, diedOn, stale, since } = result;
    const msgId = envelope.msgId ?? null;
    if (gone && !envelope.roomId) {
      const { error, code } = delivery.goneBody(envelope.to, gone);
      return new Reply(delivery.goneStatus(gone), { error, code, msgId, deletedAt, diedOn });
    }
    return { ok: true, msgId, delivered, queued, ...(stale && { stale, since }), gone };
  }),
];
