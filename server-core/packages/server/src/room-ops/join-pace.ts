/** How fast a room's lists may grow: every change of a room costs more the more names it holds, invented ones too. */
import { createTokenBuckets } from '@tarvesk/basics';
import type { Rules } from '../rules.ts';

/** Far beyond what even a much announced channel gains in that time from one homeserver. */
const JOINS = { size: 3000, fillMs: 10 * 60_000 };

interface JoinPaceNeeds {
  rules: Pick<Rules, 'isOurDomain' | 'domainOf'>;
  now: () => number;
}

/** Gives the test whether an operation has to wait: joins count for the user's homeserver, invitations for who invites. */
export function createJoinPace({ rules, now }: JoinPaceNeeds): (op: string, me: string) => boolean {
  const take = createTokenBuckets({ ...JOINS, now });
  return (op, me) => {
    if (op === 'invite') return !take(me);
    const domain = rules.domainOf(me) ?? '';
    return op === 'join' && !rules.isOurDomain(domain) && !take(domain.toLowerCase());
  };
}
