/** What other homeservers bring for users of this one: messages, receipts, invitations, edits, room events. */
import { type Fields, isFields } from '../../fields.ts';
import type { RealtimeFrame } from '../../realtime/frames.ts';
import type { Envelope, GoneCode, Services } from '../../services.ts';
import { fedPost, Reply, type Route, refuse } from '../route.ts';

export type DeliverNeeds = Pick<
  Services,
  | 'store'
  | 'isLocal'
  | 'fedFromOk'
  | 'recipientGone'
  | 'goneStatus'
  | 'goneBody'
  | 'deliverLocal'
  | 'routeReceipt'
  | 'deliverReceipt'
  | 'deliverInvite'
  | 'editLocal'
  | 'notifyEvent'
  | 'bumpDelivered'
  | 'now'
>;

const ROUTING_FIELDS = ['from', 'msgId', 'toDevice', 'roomId', 'kind', 'sp'];

/** A room's home may cause only these on a client; any other frame speaks for the user's own server. */
const ROOM_EVENTS: ReadonlySet<unknown> = new Set<RealtimeFrame['type']>([
  'channel-post',
  'channel-edit',
  'channel-comment',
  'channel-comment-edit',
  'channel-comment-del',
  'channel-reaction',
  'channel-keys-granted',
  'channel-keyreq',
  'role',
  'owner',
  'kicked',
  'room-settings',
  'group-lock-req',
  'group-lock-reset',
  'room-pruned',
]);

export function deliverRoutes(services: DeliverNeeds): Record<'messages' | 'edits' | 'roomEvents', Route[]> {
  const { store, isLocal, fedFromOk, recipientGone } = services;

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
    return body as Envelope;
  }

  const goneReply = (userId: string, code: GoneCode): Reply =>
    new Reply(services.goneStatus(code), services.goneBody(userId, code));

  const send = fedPost('send', async ({ body, fedOrigin }) => {
    const envelope = receive(await body(), fedOrigin);
    if (envelope instanceof Reply) return envelope;
    const { to, from, msgId, roomId } = envelope;
    const { isNew, gone } = await services.deliverLocal(envelope);
    if (gone) return goneReply(to, gone);
    if (isNew && !roomId && from && msgId) {
      void services.routeReceipt({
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
    await services.deliverReceipt(record);
    return { ok: true };
  });

  const invite = fedPost('invite', async ({ body, fedOrigin }) => {
    const { userId, room } = await body();
    if (typeof userId !== 'string' || !isLocal(userId)) return refuse(400, 'Не тот сервер');
    if (!isFields(room) || !fedFromOk(fedOrigin, null, room.id)) {
      return refuse(403, 'Приглашение не от сервера комнаты');
    }
    services.deliverInvite(userId, room);
    return { ok: true };
  });

  const edit = fedPost('edit', async ({ body, fedOrigin }) => {
    const envelope = receive(await body(), fedOrigin);
    if (envelope instanceof Reply) return envelope;
    const gone = recipientGone(envelope.to);
    if (gone) return goneReply(envelope.to, gone);
    services.editLocal(envelope, { roomBound: !fedFromOk(fedOrigin, envelope.from) });
    return { ok: true };
  });

  /** Clients note what a room's settings say under the id that stands inside. */
  const isFromRoom = (origin: string, { type, roomId, room }: Fields): boolean =>
    ROOM_EVENTS.has(type) &&
    fedFromOk(origin, null, roomId) &&
    (!isFields(room) || room.id === undefined || fedFromOk(origin, null, room.id));

  const channelEvent = fedPost('channel-evt', async ({ body, fedOrigin }) => {
    const { to, ev, durable } = await body();
    if (!fedOrigin || !isFields(ev) || !isFromRoom(fedOrigin, ev)) {
      return refuse(403, 'Событие не от сервера канала');
    }
    if (typeof to !== 'string' || !isLocal(to)) return { ok: true };
    // The number of a queue record here, set by a stranger, would make the client skip what really waits.
    const { qid: _, ...event } = ev;
    if (durable === true && event.type === 'channel-keyreq') {
      store.pushKeyReq(to, { roomId: event.roomId, from: event.from });
    }
    services.notifyEvent(to, event as RealtimeFrame);
    if (event.type === 'channel-post') services.bumpDelivered();
    return { ok: true };
  });

  return { messages: [send, receipt, invite], edits: [edit], roomEvents: [channelEvent] };
}
