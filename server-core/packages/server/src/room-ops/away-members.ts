/** Who may write into a room that lives elsewhere. Its home is asked: whoever was banned could write past it otherwise. */
import { BoundedMap, createTurns } from '@tarvesk/basics';
import { fieldsOf, textsOf } from '@tarvesk/wire';
import { payerOf } from '../delivery/index.ts';
import { roomDomainOf } from '../federation/index.ts';
import { postRefusal, type RoomRecord } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';
import type { createForwarding } from './forward.ts';

const PATIENCE_MS = 3000;
/** The devices of all recipients get their copies within this time. */
const REMEMBERED_MS = 10_000;
const MAX = 10_000;
/** Each question holds a message until it is answered, and anybody could name any number of rooms. */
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
    // Whoever else answers at its address, such as a proxy or a parked page, has no say.
    if (status === 404) return typeof room.error !== 'string';
    if (status !== 200 || room.id !== roomId) return true;
    if (isRead) return !textsOf(room.banned).includes(userId);
    // Posts lie in a journal, and what was written before a group had one comes from its home.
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
     * `asker` is a user of this server, in whose name the room's home is asked. What he has read its author corrects unless he is
     * banned. Without an answer everybody may. Fails when too many questions wait.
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
