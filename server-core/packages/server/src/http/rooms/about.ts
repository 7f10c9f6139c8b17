/** The link into a room, and whom its messages reach. */
import { asText, fieldsOf, mayPassLater } from '@tarvesk/wire';
import { displayRoomName, type RoomRecord, splitJoin } from '../../rooms/index.ts';
import { shareLink } from '../messages/share-links.ts';
import { get, type Routes, refuse, toReply } from '../route.ts';

const MAX_LINK_NAME = 80;

export const aboutRoutes: Routes = ({ rooms, store, cfg }) => {
  /** A room of another server is asked for there. */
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
      // Without the token the link lets nobody into a private room.
      if (mayPassLater(shared)) return toReply(shared);
      // Null for a public room, and for members who may not invite. They send it on: another server's words in it would be theirs.
      const { joinToken } = splitJoin(`${plainId}~${fieldsOf(shared.data).joinToken}`);
      const name = displayRoomName(room);
      const jid = joinToken ? `${plainId}~${joinToken}` : plainId;
      // Cut in the middle of a character, a name could not be encoded.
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
