/** How a room's home tells its participants what happened, here or through their own homeservers. */
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';
import type { Live } from '../realtime/index.ts';
import { hidesReaders, type RoomRecord, viewsOf } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';
import { type Audience, createAudiences, splitByHome } from './audience.ts';
import { createAwayEvents } from './away-events.ts';

interface EventNeeds {
  rules: Pick<Rules, 'isOurDomain' | 'domainOf'>;
  live: Pick<Live, 'notifyEvent'>;
  federation: Pick<Federation, 'federationPost'>;
}

function stateOf(event: RealtimeFrame): string | undefined {
  if (event.type === 'room-settings') return event.roomId;
  return event.type === 'channel-reaction' ? JSON.stringify([event.roomId, event.msgId]) : undefined;
}

export function createRoomEvents({ rules, live, federation }: EventNeeds) {
  const { sendAway, settled } = createAwayEvents(federation);

  const audienceOf = createAudiences(rules);

  /** `eventFor` is there where not all may see the same of it. */
  function notifyAudience(
    { here, away }: Audience,
    event: RealtimeFrame,
    except = '',
    durable = false,
    eventFor?: (userId: string) => RealtimeFrame,
  ): number {
    let told = 0;
    for (const userId of here) {
      if (userId === except) continue;
      live.notifyEvent(userId, eventFor?.(userId) ?? event);
      told++;
    }
    if (away.size > 0) {
      // Each of them gets a signed request of his own, and a room's view may name ten thousand members.
      const bytes = shareCanonicalBytes(event);
      const sent = { ev: event, eventFor, bytes, durable, stateOf: stateOf(event) };
      for (const [domain, all] of away) {
        const users = all.filter((userId) => userId !== except);
        if (users.length > 0) sendAway(domain, users, sent);
      }
    }
    return told;
  }

  const notifyUsers = (userIds: Iterable<string>, event: RealtimeFrame, durable = false): number =>
    notifyAudience(splitByHome(rules, userIds), event, '', durable);
  const notifyRoom = (room: RoomRecord, event: RealtimeFrame, except?: string): number =>
    notifyAudience(audienceOf(room), event, except);

  return {
    /** `durable` asks the user's server to keep the event until the user's devices have it. */
    notifyUser: (userId: string, event: RealtimeFrame, { durable }: { durable?: boolean } = {}) =>
      void notifyUsers([userId], event, durable),
    /** Gives how many of them live here. */
    notifyUsers: (userIds: Iterable<string>, event: RealtimeFrame): number => notifyUsers(userIds, event),
    /** The same for all participants but one. */
    notifyRoom,
    /** The room's current view to every participant. */
    broadcastRoomSettings(room: RoomRecord): void {
      const viewOf = viewsOf(room);
      const eventFor = (userId: string): RealtimeFrame => ({
        type: 'room-settings',
        roomId: room.id,
        room: viewOf(userId, true),
      });
      const own = hidesReaders(room) ? eventFor : undefined;
      notifyAudience(audienceOf(room), eventFor(room.owner), '', false, own);
    },
    /** Resolves when all events for users elsewhere are sent, or wait in the outbox. */
    eventsSettled: settled,
  };
}

export type RoomEvents = ReturnType<typeof createRoomEvents>;
