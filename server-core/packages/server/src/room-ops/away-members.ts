/** Who may write into a room that lives elsewhere. Its home is asked: whoever was banned could write past it otherwise. */
import { BoundedMap } from '@tarvesk/basics';
import { fieldsOf, listOf } from '@tarvesk/wire';
import type { createForwarding } from './forward.ts';

const PATIENCE_MS = 3000;
/** The devices of all recipients get their copies within this time. */
const REMEMBERED_MS = 10_000;
const MAX = 10_000;

const PARTICIPANTS = ['admins', 'members', 'subscribers'];

export function createAwayMembers(
  forward: ReturnType<typeof createForwarding>,
  homeOf: (roomId: string) => string,
  now: () => number,
) {
  const verdicts = new BoundedMap<string, Promise<boolean>>({ max: MAX, ttlMs: REMEMBERED_MS, now });

  async function judge(roomId: string, userId: string, asker: string): Promise<boolean> {
    const request = { op: 'get', me: asker, roomId };
    const { status, data } = await forward(homeOf(roomId), request, PATIENCE_MS);
    const room = fieldsOf(data);
    // Whoever else answers at its address, such as a proxy or a parked page, has no say.
    if (status === 404) return typeof room.error !== 'string';
    if (status !== 200 || room.id !== roomId) return true;
    const isIn = room.owner === userId || PARTICIPANTS.some((list) => listOf(room[list]).includes(userId));
    // What was written before a group shared one key comes from its home.
    return isIn && !room.gk && !listOf(room.banned).includes(userId);
  }

  return {
    /** `asker` is a user of this server, in whose name the room's home is asked. Without an answer everybody may. */
    mayPostAway(roomId: string, userId: string, asker: string): Promise<boolean> {
      const name = `${roomId} ${userId}`;
      const verdict = verdicts.get(name) ?? judge(roomId, userId, asker);
      if (!verdicts.has(name)) verdicts.set(name, verdict);
      return verdict;
    },
  };
}
