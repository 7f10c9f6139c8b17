/** Asks a room's home who may write there. Without it somebody who was banned could send to members' homeservers directly. */
import { BoundedMap, createTurns } from '@tarvesk/basics';
import { fieldsOf, textsOf } from '@tarvesk/wire';
import { payerOf } from '../delivery/index.ts';
import { roomDomainOf } from '../federation/index.ts';
import { postRefusal, type RoomRecord } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';
import type { createForwarding } from './forward.ts';

const PATIENCE_MS = 3000;
/** A message reaches all its recipients here within this time, so its sender is judged once. */
const REMEMBERED_MS = 10_000;
const MAX = 10_000;
/** A message waits while its question is answered, and anybody could name any number of rooms. */
const QUESTIONS = { places: 200, isLong: true, maxWaiting: 1000 };

export function createAwayMembers(
  forward: ReturnType<typeof createForwarding>,
  rules: Pick<Rules, 'domain' | 'isLocal' | 'domainOf'>,
  now: () => number,
) {
  const inTurn = createTurns(QUESTIONS);
  const verdicts = new BoundedMap<string, Promise<boolean>>({ max: MAX, ttlMs: REMEMBERED_MS, now });

  async function judge(roomId: string, userId: string, asker: string, isRead: boolean): Promise<boolean> {
    const home = roomDomainOf(roomId, rules.domain);
    const request = { op: 'get', me: asker, roomId };
    const { status, data } = await forward(home, request, PATIENCE_MS);
    const room = fieldsOf(data);
    // Only a homeserver gives a reason. A proxy or a parked page at its address has no say.
    if (status === 404) return typeof room.error !== 'string';
    if (status !== 200 || room.id !== roomId) return true;
    if (isRead) return !textsOf(room.banned).includes(userId);
    // Channels and groups on a shared key have a journal: no member sends copies there.
    if (room.type !== 'group' || room.gk) return false;
    const lists = {
      members: textsOf(room.members),
      admins: textsOf(room.admins),
      banned: textsOf(room.banned),
    };
    return postRefusal({ ...room, ...lists } as unknown as RoomRecord, userId) === null;
  }

  return {
    /**
     * The room's home is asked in the name of `asker`, a user of this server. `isRead`: he has read the message, so its author
     * may correct it, unless banned. Everybody may write while the home is silent. Fails when too many questions wait.
     */
    mayPostAway(roomId: string, userId: string, asker: string, isRead = false): Promise<boolean> {
      const name = `${roomId} ${userId} ${isRead}`;
      const known = verdicts.get(name);
      if (known) return known;
      const verdict = inTurn(payerOf(rules, userId).owner, () => judge(roomId, userId, asker, isRead));
      verdicts.set(name, verdict);
      verdict.catch(() => verdicts.delete(name));
      return verdict;
    },
  };
}
