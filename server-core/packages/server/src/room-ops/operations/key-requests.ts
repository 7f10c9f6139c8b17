/** A participant who lacks the room's key asks those who hold it. */
import { atRandom } from '@tarvesk/basics';
import type { RoomRecord } from '../../rooms/index.ts';
import { canReadSec, secKeyRoom, secOpen } from '../../sections/index.ts';
import { change, NOT_IN, ok, type RoomOps } from '../context.ts';

const ONLINE_ASKED = 10;
/** How many members elsewhere are asked. This server doesn't know whether they are online. */
const AWAY_ASKED = 5;
/** Pause between two changes of the key. Clients give the new one also to those who get new account keys soon after. */
const RENEW_EVERY_MS = 10 * 60_000;

/** Whether the key was just changed for a participant with new account keys. Other clients may not know those keys yet. */
export const isRenewal = ({ renewedAt = 0 }: Pick<RoomRecord, 'renewedAt'>, now: number): boolean =>
  Math.abs(now - renewedAt) < RENEW_EVERY_MS;

type Keyed = Pick<RoomRecord, 'id' | 'keyEpoch' | 'keyStale' | 'renewedAt'>;

/**
 * Marks lacking keys as stale, so that the next writer makes new ones. False when there were none. A key is lacking when a
 * participant has new account keys, or when the device that made it ended before giving it to anybody.
 */
function markLacking(
  room: RoomRecord,
  me: string,
  now: number,
  isLacking: (keyed: Keyed) => boolean,
): boolean {
  const closed = (room.sections ?? []).filter(({ id }) => !secOpen(room, id) && canReadSec(room, id, me));
  const due = [...(room.gk ? [room] : []), ...closed].filter(isLacking);
  for (const keyed of due) Object.assign(keyed, { keyStale: true, renewedAt: now });
  return due.length > 0;
}

export const keyRequestOps: RoomOps = ({ store, rules, live, events, now }) => ({
  'request-keys': change(({ room, me, isPart, params, after }) => {
    if (!isPart) return NOT_IN;
    function isLacking(keyed: Keyed): boolean {
      // A key that was just changed isn't changed again: the change serves this participant too.
      if (params.renewed === true && !isRenewal(keyed, now())) return true;
      const { id, keyEpoch, keyStale } = keyed;
      if (keyStale) return false;
      const holders = store.channelKeyHolders(id === room.id ? id : secKeyRoom(room.id, id), keyEpoch || 1);
      // A key that nobody else has is lacking, unless its maker is online and may still be handing it out.
      return holders.length < 2 && !holders.some((user) => user === me || live.isOpen(user));
    }
    if (markLacking(room, me, now(), isLacking)) store.saveRoom(room);
    const asked = new Set([room.owner, ...room.admins]);
    if (room.gk) {
      const others = room.members.filter((member) => member !== me && !asked.has(member));
      const online = others.filter((member) => rules.isLocal(member) && live.isOpen(member));
      const away = others.filter((member) => !rules.isLocal(member));
      // Members are asked at random. The same few might all lack the key.
      for (const member of [...atRandom(online, ONLINE_ASKED), ...atRandom(away, AWAY_ASKED)])
        asked.add(member);
    }
    asked.delete(me);

    const request = { roomId: room.id, from: me };
    for (const holder of asked) {
      // The request waits for people whose devices are off, either in a queue here or at their own homeserver.
      const kept = rules.isLocal(holder) ? { qid: store.pushKeyReq(holder, request) } : null;
      const event = { type: 'channel-keyreq' as const, ...request, ...kept };
      after(() => events.notifyUser(room, holder, event, { durable: true }));
    }
    return ok();
  }),
});
