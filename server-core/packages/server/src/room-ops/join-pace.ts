/** How fast a room's lists may grow: every change of a room costs more the more names it holds, invented ones too. */
import { createPace, senderOf } from '@tarvesk/basics';
import type { RoomOpNeeds } from './context.ts';

/** Leaves a homeserver 3000, far beyond what even a much announced channel gains in that time from one. */
const CHANGES = { most: 24_000, ms: 10 * 60_000 };

/** Gives the test whether an operation has to wait. Joins of this server's own users never do. */
export function createJoinPace({ rules, now }: Pick<RoomOpNeeds, 'rules' | 'now'>) {
  const [mayJoin, mayInvite] = [createPace({ ...CHANGES, now }), createPace({ ...CHANGES, now })];
  return (op: string, me: string): boolean => {
    const domain = rules.domainOf(me) ?? '';
    const isOwn = rules.isOurDomain(domain);
    const by = isOwn ? [me] : senderOf(domain.toLowerCase(), me);
    if (op === 'invite') return !mayInvite(by);
    return op === 'join' && !isOwn && !mayJoin(by);
  };
}
