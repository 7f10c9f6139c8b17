/** The routes of messages between users, and of what belongs to them. */
import { asText } from '@tarvesk/wire';
import { deed, get, post, Reply, type Routes, refuse, shortPost } from '../route.ts';
import { lazily, writeList } from '../streamed-list.ts';
import { archiveRoutes } from './archive.ts';
import { historyRoutes } from './history.ts';
import { inboxRoutes } from './inbox.ts';
import { presenceRoutes } from './presence.ts';
import { recipientRoutes } from './recipients.ts';
import { selfRoutes } from './self.ts';
import { shareLinkRoutes } from './share-links.ts';

const PEERS_PERIOD = 'Срок автоудаления установил собеседник — изменить может только он';
const CALL_ID = /^[0-9a-f]{8,64}$/;

/** Routes for what users do with their messages. */
const deedRoutes: Routes = ({ messages, delivery, store, tickets }) => [
  /** Sends an envelope, either for one device of the recipient or for all of them. */
  shortPost('send', 'user', async ({ userId, body }) => {
    const { envelope, result } = await messages.send(userId, await body());
    const { delivered, queued = false, gone, deletedAt, diedOn, stale, since } = result;
    const msgId = envelope.msgId ?? null;
    if (gone && !envelope.roomId) {
      const { error, code } = delivery.goneBody(envelope.to, gone);
      return new Reply(delivery.goneStatus(gone), { error, code, msgId, deletedAt, diedOn });
    }
    return { ok: true, msgId, delivered, queued, ...(stale && { stale, since }), gone };
  }),
  deed('edit', 'user', async ({ userId, body }) => {
    const fields = await body();
    const msgId = asText(fields.msgId);
    await messages.edit(userId, msgId, fields.envelopes);
    return { msgId };
  }),

  deed('schedule', 'user', async ({ userId, body }) => messages.schedule(userId, await body())),
  get('scheduled', 'user', ({ userId }) => ({ items: store.listScheduled(userId) })),
  post('schedule/cancel', 'user', async ({ userId, body }) =>
    messages.cancelScheduled(userId, await body()) ? { ok: true } : refuse(404, 'не найдено'),
  ),

  /** A direct chat is erased on both sides, and both share its auto-delete period. */
  deed('conversation/delete', 'user', async ({ userId, body }) => messages.eraseChat(userId, await body())),
  post('conversation/retention', 'user', async ({ userId, body }) => {
    const { ok, peer, current } = await messages.setChatRetention(userId, await body());
    return ok ? { ok, peer, ...current } : new Reply(403, { error: PEERS_PERIOD, current });
  }),
  get('dm-retention', 'user', (request) =>
    writeList(request, 'retention', lazily(store.dmRetentionAll(request.userId), JSON.stringify)),
  ),
  get('purges', 'user', (request) =>
    writeList(request, 'purges', lazily(store.purgeMarks(request.userId), JSON.stringify)),
  ),

  /** Gives a ticket with which a call relay admits the call. */
  post('relay-ticket', 'user', async ({ body }) => {
    const callId = asText((await body()).callId);
    return CALL_ID.test(callId) ? { ticket: tickets.relayTicket(callId) } : refuse(400, 'callId');
  }),
];

export const messageRoutes: Routes = (services) => [
  ...deedRoutes(services),
  ...shareLinkRoutes(services),
  ...recipientRoutes(services),
  ...inboxRoutes(services),
  ...selfRoutes(services),
  ...archiveRoutes(services),
  ...historyRoutes(services),
  ...presenceRoutes(services),
];
