/** A participant who lacks the room's key asks those who hold it. */
import { change, ok, type RoomOperation, type RoomOpNeeds, refuse } from '../context.ts';

const ONLINE_ASKED = 10;
/** Of members elsewhere nobody here knows whether they are online. */
const AWAY_ASKED = 5;

/** Others at each request: the same few could keep a member without a key. */
function someOf<T>(list: readonly T[], count: number): T[] {
  const left = [...list];
  const chosen: T[] = [];
  while (chosen.length < count && left.length > 0) {
    chosen.push(...left.splice(Math.floor(Math.random() * left.length), 1));
  }
  return chosen;
}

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
      const others = room.members.filter((member) => member !== me && !asked.has(member));
      const online = others.filter((member) => rules.isLocal(member) && live.isOpen(member));
      const away = others.filter((member) => !rules.isLocal(member));
      for (const member of [...someOf(online, ONLINE_ASKED), ...someOf(away, AWAY_ASKED)]) asked.add(member);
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
