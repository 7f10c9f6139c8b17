/** Where a device confirms what it has stored, so that nothing of it is sent again. */
import { asText, isFields, QUEUE_KINDS } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { post, type Route, refuse } from '../route.ts';

const isPosition = (value: unknown): value is number => typeof value === 'number' && value > 0;

export const ackRoutes = ({ store }: Pick<Services, 'store'>): Route[] => [
  post('ack', 'user', async ({ userId, body }) => {
    const { device, seq, q } = await body();
    const deviceId = asText(device);
    if (!deviceId) return refuse(400, 'нужен device');
    const queues = isFields(q) ? q : {};
    // All positions cost one write to the disk, often one shared with other devices.
    const ack = await store._together(() => {
      store.setAckMode(userId, deviceId);
      for (const kind of QUEUE_KINDS) {
        if (isPosition(queues[kind])) store.ackQueue(userId, deviceId, kind, queues[kind]);
      }
      return isPosition(seq) ? store.ackDevice(userId, deviceId, seq) : store.getAck(userId, deviceId);
    });
    return { ok: true, ack: ack ?? 0 };
  }),
];
