/** What other homeservers bring for users of this one: messages, receipts, invitations, edits, room events. */
import {
  type Envelope,
  type Fields,
  fieldsOf,
  type GoneCode,
  isFields,
  isRoomEvent,
  listOf,
  type RealtimeFrame,
  textsOf,
} from '@tarvesk/wire';
import { isBarred, NOT_IN_ROOM } from '../../messages/room-right.ts';
import type { Services } from '../../services.ts';
import { fedPost, Reply, type Route, refuse } from '../route.ts';

export type DeliverNeeds = Pick<
  Services,
  'store' | 'rooms' | 'rules' | 'federation' | 'delivery' | 'notices' | 'live' | 'delivered' | 'now'
>;

const ROUTING_FIELDS = ['from', 'msgId', 'toDevice', 'roomId', 'kind', 'sp'];

export function deliverRoutes(services: DeliverNeeds): Record<'messages' | 'edits' | 'roomEvents', Route[]> {
  const {
    store,
    rules: { isLocal },
    federation: { fedFromOk },
    delivery: { recipientGone },
  } = services;

  /** The refusals that messages and edits share; otherwise the body as an envelope for a local user. */
  function receive(body: Fields, origin: string | null): Envelope | Reply {
    const { to, from, roomId, kind } = body;
    if (typeof to !== 'string' || !isLocal(to)) return refuse(400, 'Получатель не на этом сервере');
    if (ROUTING_FIELDS.some((name) => body[name] != null && typeof body[name] !== 'string')) {
      return refuse(400, 'Неверный конверт');
    }
    // Copies for the author's own devices never come from elsewhere, whatever room relays them.
    const isForgedCopy = kind === 'selfsync' && isLocal(from);
    if (isForgedCopy || !fedFromOk(origin, from, roomId))
      return refuse(403, 'Отправитель не с сервера-подписанта');
    if (isBarred(services.rooms, body, String(from))) return refuse(403, NOT_IN_ROOM);
    return body as Envelope;
  }

  const goneReply = (userId: string, code: GoneCode): Reply =>
    new Reply(services.delivery.goneStatus(code), services.delivery.goneBody(userId, code));

  const send = fedPost('send', async ({ body, fedOrigin }) => {
    const envelope = receive(await body(), fedOrigin);
    if (envelope instanceof Reply) return envelope;
    const { to, from, msgId, roomId } = envelope;
    const byRoom = Boolean(roomId) && fedFromOk(fedOrigin, null, roomId);
    const { isNew, gone } = await services.delivery.deliverLocal(envelope, byRoom);
    if (gone) return goneReply(to, gone);
    if (isNew && !roomId && from && msgId) {
      void services.notices.routeReceipt({
        to: from,
        from: to,
        msgIds: [msgId],
        status: 'server',
        at: services.now(),
      });
    }
    return { ok: true, delivered: to };
  });

  const receipt = fedPost('receipt', async ({ body, fedOrigin }) => {
    const record = await body();
    const { to, from } = record;
    if (typeof to !== 'string' || !isLocal(to)) return refuse(400, 'Не тот сервер');
    if (!fedFromOk(fedOrigin, from)) return refuse(403, 'Отправитель не с сервера-подписанта');
    const gone = recipientGone(to);
    if (gone) return goneReply(to, gone);
    await services.notices.deliverReceipt(record);
    return { ok: true };
  });

  /** Older servers don't say who invites: then one participant from whom the user accepts it is enough. */
  const isWelcome = (userId: string, by: unknown, room: Fields): boolean =>
    (typeof by === 'string'
      ? [by]
      : textsOf([room.owner, ...listOf(room.admins), ...listOf(room.members)])
    ).some((inviter) => services.rooms.mayInvite(inviter, userId));

  const invite = fedPost('invite', async ({ body, fedOrigin }) => {
    const { userId, room, by } = await body();
    if (typeof userId !== 'string' || !isLocal(userId)) return refuse(400, 'Не тот сервер');
    if (!isFields(room) || !fedFromOk(fedOrigin, null, room.id)) {
      return refuse(403, 'Приглашение не от сервера комнаты');
    }
    // Silent, so that nobody learns of the choice.
    if (isWelcome(userId, by, room)) services.notices.deliverInvite(userId, room);
    return { ok: true };
  });

  const edit = fedPost('edit', async ({ req, body, fedOrigin }) => {
    const received = receive(await body(), fedOrigin);
    if (received instanceof Reply) return received;
    const envelope = { ...received, editedAt: received.editedAt ?? services.federation.fedSignedAt(req) };
    const gone = recipientGone(envelope.to);
    if (gone) return goneReply(envelope.to, gone);
    services.notices.editLocal(envelope, { roomBound: !fedFromOk(fedOrigin, envelope.from) });
    return { ok: true };
  });

  /** Any other frame speaks for the user's own server, and settings of another room for that room's home. */
  const isAboutRoom = ({ type, roomId, room }: Fields): boolean =>
    isRoomEvent(type) && (type !== 'room-settings' || fieldsOf(room).id === roomId);

  const channelEvent = fedPost('channel-evt', async ({ body, fedOrigin }) => {
    const { to, ev, durable } = await body();
    if (!fedOrigin || !isFields(ev) || !fedFromOk(fedOrigin, null, ev.roomId)) {
      return refuse(403, 'Событие не от сервера канала');
    }
    if (typeof to !== 'string' || !isLocal(to) || !isAboutRoom(ev)) return { ok: true };
    // The number of a queue record here, set by a stranger, would make the client skip what really waits.
    const { qid: _, ...event } = ev;
    if (durable === true && event.type === 'channel-keyreq' && !recipientGone(to)) {
      store.pushKeyReq(to, { roomId: event.roomId, from: event.from });
    }
    services.live.notifyEvent(to, event as RealtimeFrame);
    if (event.type === 'channel-post') services.delivered.bumpDelivered();
    return { ok: true };
  });

  return { messages: [send, receipt, invite], edits: [edit], roomEvents: [channelEvent] };
}
