/** A participant who lacks the room's key asks those who hold it. */
import { change, ok, type RoomOperation, type RoomOpNeeds, refuse } from './context.ts';

const ONLINE_ASKED = 10;

export const keyRequestOps = ({
  store,
  rules,
  live,
  events,
}: Pick<RoomOpNeeds, 'store' | 'rules' | 'live' | 'events'>): Record<string, RoomOperation> => ({
  'request-keys': change(({ room, me, isPart, after }) => {
    if (!isPart) return refuse(403, 'Вы не участник');
    store.releaseChannelKeys(room.id, me);
    const asked = new Set([room.owner, ...room.admins]);
    if (room.gk) {
      const most = asked.size + ONLINE_ASKED;
      for (const member of room.members) {
        if (asked.size >= most) break;
        if (member !== me && rules.isLocal(member) && live.isOpen(member)) asked.add(member);
      }
    }
    asked.delete(me);

    const request = { roomId: room.id, from: me };
    for (const holder of asked) {
      // Kept for holders who are away, here at once and on other servers by their own queue.
      const kept = rules.isLocal(holder) ? { qid: store.pushKeyReq(holder, request) } : null;
      const event = { type: 'channel-keyreq' as const, ...request, ...kept };
      after(() => events.notifyUser(holder, event, { durable: true }));
    }
    return ok();
  }),
});
