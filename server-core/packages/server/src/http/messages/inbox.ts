/**
 * Routes by which devices without an open socket fetch what has arrived, and by which all devices confirm what they
 * have stored.
 */
import { asText, isFields, QUEUE_KINDS } from '@tarvesk/wire';
import { tokHash } from '../../accounts/index.ts';
import { inboxFeed } from '../../messages/inbox-feed.ts';
import { get, type Routes, refuse, shortPost } from '../route.ts';
import { lazily, writeList } from '../streamed-list.ts';
import { rowText } from './history.ts';

const isPosition = (value: unknown): value is number => typeof value === 'number' && value > 0;

export const inboxRoutes: Routes = ({ store, live }) => [
  get('inbox', 'user', (request) => {
    const { userId, token, query, sinceParam } = request;
    const device = query.get('device');
    const { messages, ...fields } = inboxFeed(store, userId, {
      since: sinceParam(),
      device,
      limit: Number(query.get('limit')),
      ack: query.get('ack') === '1',
      readsOn: query.get('more') === '1' || live.readsOn(userId, device),
      login: tokHash(token),
    });
    return writeList(request, 'messages', lazily(messages, rowText), fields);
  }),

  /** Takes what a device confirms. Confirmed messages are not sent to that device again. */
  shortPost('ack', 'user', async ({ userId, token, body }) => {
    const { device, seq, q } = await body();
    const deviceId = asText(device);
    if (!deviceId) return refuse(400, 'нужен device');
    const queues = isFields(q) ? q : {};
    // All positions are written together, in one write to the disk.
    const held = await store._together(() => {
      store.setAckMode(userId, deviceId);
      // A device can't confirm more than there is. Otherwise new messages below the confirmed position would never be
      // sent to it.
      const last = store.lastQueued();
      const confirmed = QUEUE_KINDS.flatMap((kind) => {
        const id = queues[kind];
        if (!isPosition(id)) return [];
        return [[kind, store.ackQueue(userId, deviceId, kind, Math.min(id, last), tokHash(token))]];
      });
      const ack = isPosition(seq)
        ? store.ackDevice(userId, deviceId, Math.min(seq, store.safeSeq))
        : store.getAck(userId, deviceId);
      return { ack: ack ?? 0, ...(confirmed.length > 0 && { q: Object.fromEntries(confirmed) }) };
    });
    return { ok: true, ...held };
  }),
];
