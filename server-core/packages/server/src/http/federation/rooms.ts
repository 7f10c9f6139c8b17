/** Routes to rooms on this server, for users of other homeservers and for people who have an invitation link. */
import { asText } from '@tarvesk/wire';
import { previewOf, splitJoin } from '../../rooms/index.ts';
import { deleteMessage } from '../rooms/delete-message.ts';
import { fedGet, fedPost, Reply, type Routes, refuse, toReply } from '../route.ts';

const FOR_ANY_PAGE = { 'access-control-allow-origin': '*', 'cache-control': 'no-store' };

const NOT_HIS_SERVER = 'Операция не от сервера пользователя';

export const roomRoutes: Routes = ({ rooms, messages, store, rules }) => [
  fedGet('rooms/preview', ({ query }) => {
    const { roomId, joinToken } = splitJoin(query.get('roomId'));
    const room = store.getRoom(roomId);
    if (!room) return new Reply(404, { error: 'Комната не найдена' }, FOR_ANY_PAGE);
    const preview = previewOf(room, joinToken);
    if (!preview) return new Reply(403, { error: 'invite-only' }, FOR_ANY_PAGE);
    return new Reply(200, preview, FOR_ANY_PAGE);
  }),

  fedPost('room-marks', async ({ body, fedOrigin }) => {
    const { me, roomIds } = await body();
    if (!rules.isUserOf(me, fedOrigin)) return refuse(403, NOT_HIS_SERVER);
    return { rooms: await rooms.marksHere(me, roomIds) };
  }),

  fedPost('room-op', async ({ body, fedOrigin }) => {
    const { op, me, ...params } = await body();
    if (!rules.isUserOf(me, fedOrigin)) return refuse(403, NOT_HIS_SERVER);
    if (!params.roomId || !rooms.isRoomLocal(params.roomId)) return refuse(404, 'Комната не на этом сервере');
    // Groups that encrypt for each member don't keep their messages in the room's journal, so deletions have a function
    // of their own.
    if (op === 'channel-delete') return deleteMessage(messages, me, params);
    if (op === '__diag') return toReply(await rooms.diagnose(me, asText(params.roomId)));
    return toReply(await rooms.roomOp(asText(op), me, params));
  }),
];
