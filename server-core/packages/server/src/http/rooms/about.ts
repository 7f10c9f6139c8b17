/** Routes for a room's invitation link, and for the report on which members get its messages. */
import { asText, fieldsOf, mayPassLater } from '@tarvesk/wire';
import { displayRoomName, type RoomRecord, splitJoin } from '../../rooms/index.ts';
import { shareLink } from '../messages/share-links.ts';
import { get, type Routes, refuse, toReply } from '../route.ts';

const MAX_LINK_NAME = 80;

export const aboutRoutes: Routes = ({ rooms, store, cfg }) => {
  /** The name and type of a room, from this server or from the one where the room lives. */
  async function look(me: string, roomId: string): Promise<Pick<RoomRecord, 'name' | 'type'> | null> {
    const room = store.getRoom(roomId);
    if (room) return room;
    const { status, data } = await rooms.clientRoomOp('get', me, { roomId });
    const { name, type } = fieldsOf(data);
    if (status !== 200 || (type !== 'group' && type !== 'channel')) return null;
    return { name: asText(name), type };
  }

  return [
    get('rooms/share', 'user', async ({ userId: me, query }) => {
      const roomId = query.get('roomId') ?? '';
      const room = await look(me, roomId);
      if (!room) return refuse(404, 'Комната не найдена');
      const plainId = splitJoin(roomId).roomId;
      const shared = await rooms.clientRoomOp('share', me, { roomId: plainId });
      // The room's homeserver gave no answer. Without a token from there, the link would let nobody in.
      if (mayPassLater(shared)) return toReply(shared);
      // Public rooms have no token, and members who may not invite get none. Nothing else is taken from another
      // server's answer, since the user passes the link on.
      const { joinToken } = splitJoin(`${plainId}~${fieldsOf(shared.data).joinToken}`);
      const name = displayRoomName(room);
      const jid = joinToken ? `${plainId}~${joinToken}` : plainId;
      // The cut may go through the middle of a character, and half a character can't stand in a link.
      const shown = encodeURIComponent(name.slice(0, MAX_LINK_NAME).toWellFormed());
      const deepLink = `tarvesk://join/${jid}?n=${shown}`;
      return {
        roomId,
        name,
        type: room.type,
        link: shareLink(cfg.inviteBase, `join=${encodeURIComponent(jid)}&n=${shown}`, deepLink),
        deepLink,
      };
    }),
    get('rooms/diag', 'user', async ({ userId: me, query }) => {
      const roomId = query.get('roomId') ?? '';
      const report = rooms.isRoomLocal(roomId)
        ? rooms.diagnose(me, roomId)
        : rooms.federateRoomOp(roomId, { op: '__diag', me, roomId });
      return toReply(await report);
    }),
  ];
};
