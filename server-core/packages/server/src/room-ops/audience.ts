/** The people who are told of a room's events, by homeserver. Remembered, since members rarely change. */
import { participantsOf, type RoomRecord } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';

export interface Audience {
  readonly here: ReadonlySet<string>;
  /** Participants on other homeservers, by domain. */
  readonly away: ReadonlyMap<string, readonly string[]>;
}

type DomainRules = Pick<Rules, 'isOurDomain' | 'domainOf'>;

export function splitByHome(rules: DomainRules, userIds: Iterable<string>): Audience {
  const here = new Set<string>();
  const away = new Map<string, string[]>();
  for (const userId of userIds) {
    const domain = rules.domainOf(userId);
    if (!domain) continue;
    const users = away.get(domain);
    if (rules.isOurDomain(domain)) here.add(userId);
    else if (users) users.push(userId);
    else away.set(domain, [userId]);
  }
  return { here, away };
}

type Lists = Pick<RoomRecord, 'owner' | 'admins' | 'members' | 'subscribers'>;

/** A room's lists are replaced when somebody comes or goes. So an unchanged list means the same people. */
export function createAudiences(rules: DomainRules): (room: RoomRecord) => Audience {
  const known = new WeakMap<Lists['members'], Lists & { audience: Audience }>();
  return (room) => {
    const { owner, admins, members, subscribers } = room;
    const held = known.get(members);
    if (held && held.owner === owner && held.admins === admins && held.subscribers === subscribers)
      return held.audience;
    const audience = splitByHome(rules, participantsOf(room));
    known.set(members, { owner, admins, members, subscribers, audience });
    return audience;
  };
}
