/** How a room's home tells its participants what happened, here or through their own homeservers. */
import type { Owner } from '@tarvesk/basics';
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import type { RealtimeFrame } from '@tarvesk/wire';
import { payerOf } from '../delivery/index.ts';
import type { Federation } from '../federation/index.ts';
import type { Live } from '../realtime/index.ts';
import { membersView, type RoomRecord } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';
import { type Audience, createAudiences, splitByHome } from './audience.ts';
import { createAwayEvents } from './away-events.ts';
import { createHereEvents } from './here-events.ts';

interface EventNeeds {
  rules: Pick<Rules, 'isOurDomain' | 'isLocal' | 'domainOf'>;
  live: Pick<Live, 'notifyEvent' | 'openAmong'>;
  federation: Pick<Federation, 'federationPost' | 'federationTell'>;
}

type Place = Pick<RoomRecord, 'id' | 'owner'>;

/** Says for whom work on a room counts: the room's owner, and below him the room. */
export const payerOfRoom = (rules: Pick<Rules, 'isLocal' | 'domainOf'>, { id, owner }: Place): Owner => [
  ...payerOf(rules, owner || id).owner,
  id,
];

interface Telling {
  readonly except?: string | undefined;
  /** Whether the user's homeserver keeps the event until his devices have it. */
  readonly durable?: boolean | undefined;
}

function stateOf(event: RealtimeFrame): string | undefined {
  if (event.type === 'room-settings') return event.roomId;
  return event.type === 'channel-reaction' ? JSON.stringify([event.roomId, event.msgId]) : undefined;
}

export function createRoomEvents({ rules, live, federation }: EventNeeds) {
  const { sendAway, settled } = createAwayEvents(federation);
  const { tellHere, caughtUp } = createHereEvents(live);

  const audienceOf = createAudiences(rules);

  function notifyAudience(
    room: Place,
    { here, away }: Audience,
    event: RealtimeFrame,
    { except = '', durable = false }: Telling = {},
  ): number {
    const state = stateOf(event);
    const payer = payerOfRoom(rules, room);
    tellHere(room.id, here, { event, payer, stateOf: state, except });
    if (away.size > 0) {
      const bytes = shareCanonicalBytes(event);
      const sent = { payer, event, bytes, durable, stateOf: state };
      for (const [domain, all] of away) {
        const users = all.filter((userId) => userId !== except);
        if (users.length > 0) sendAway(domain, users, sent);
      }
    }
    return here.size - Number(here.has(except));
  }

  /** Tells the users of an event, and gives how many of them live here. */
  const notifyUsers = (
    room: Place,
    userIds: Iterable<string>,
    event: RealtimeFrame,
    telling?: Pick<Telling, 'durable'>,
  ): number => notifyAudience(room, splitByHome(rules, userIds), event, telling);

  return {
    notifyUsers,
    notifyUser: (room: Place, userId: string, event: RealtimeFrame, telling?: Pick<Telling, 'durable'>) =>
      void notifyUsers(room, [userId], event, telling),
    /** Tells all participants but one. */
    notifyRoom: (room: RoomRecord, event: RealtimeFrame, except?: string): number =>
      notifyAudience(room, audienceOf(room), event, { except }),
    /** Sends the room's new view to all participants but one. */
    broadcastRoomSettings(room: RoomRecord, except?: string): void {
      const event = { type: 'room-settings', roomId: room.id, room: membersView(room) } as const;
      notifyAudience(room, audienceOf(room), event, { except });
    },
    caughtUp,
    /** Resolves when all events for users elsewhere are sent, or wait in the outbox. */
    eventsSettled: settled,
  };
}

export type RoomEvents = ReturnType<typeof createRoomEvents>;
