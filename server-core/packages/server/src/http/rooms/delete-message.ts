/** Deleting a message for everyone: a stored copy, a journal post, or one that only the peer's server holds. */
import { asText, FEDERATION } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { post, type Route, refuse } from '../route.ts';
import { toReply } from './operations.ts';

type Needs = Pick<Services, 'rooms' | 'store' | 'rules' | 'notices' | 'federation'>;

export const deleteMessageRoutes = ({ rooms, store, rules, notices, federation }: Needs): Route[] => [
  post('messages/delete', 'user', async ({ userId: me, body }) => {
    const fields = await body();
    const [msgId, peer, roomId] = [asText(fields.msgId), asText(fields.peer), asText(fields.roomId)];
    if (!msgId) return refuse(400, 'Нужен msgId');

    const outcome = notices.performDelete(msgId, me);
    if (!outcome.ok) return refuse(403, 'Нет прав удалять это сообщение');
    const affected = 'affected' in outcome ? outcome.affected : 0;
    if (affected) {
      store.logDel('msg-delete', { userId: me, target: peer || roomId || null, n: affected, detail: msgId });
    }
    if ('gone' in outcome && roomId.startsWith('!')) {
      return toReply(await rooms.clientRoomOp('channel-delete', me, { roomId, msgId }));
    }

    const elsewhere = peer && !rules.isLocal(peer) ? rules.domainOf(peer) : undefined;
    if (elsewhere) {
      const request = { msgId, from: me, to: peer };
      await federation.federationPost(elsewhere, `${FEDERATION}delete-request`, request, { verify: true });
      return { ok: true, msgId, affected, forwarded: true };
    }
    return affected ? { ok: true, msgId, affected } : refuse(404, 'Сообщение не найдено');
  }),
];
