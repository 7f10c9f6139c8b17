/** How a room's home tells its participants what happened, here or through their own homeservers. */
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { createTurns } from '@tarvesk/platform';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';
import type { Live } from '../realtime/index.ts';
import { hidesReaders, type RoomRecord, viewsOf } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';
import { type Audience, createAudiences, splitByHome } from './audience.ts';
import { createAwayEvents } from './away-events.ts';

interface EventNeeds {
  rules: Pick<Rules, 'isOurDomain' | 'domainOf'>;
  live: Pick<Live, 'notifyEvent' | 'openAmong'>;
  federation: Pick<Federation, 'federationPost'>;
}

type ViewEvents = (userId: string) => RealtimeFrame;

interface AwayOptions {
  except?: string;
  durable?: boolean;
  eventFor?: ViewEvents | undefined;
}

/** The event that shows each participant the room: one for all, unless readers are hidden from each other. */
function viewEvents(room: RoomRecord): ViewEvents {
  const viewOf = viewsOf(room);
  const eventFor = (userId: string): RealtimeFrame => ({
    type: 'room-settings',
    roomId: room.id,
    room: viewOf(userId, true),
  });
  if (hidesReaders(room)) return eventFor;
  const forAll = eventFor(room.owner);
  return () => forAll;
}

function stateOf(event: RealtimeFrame): string | undefined {
  if (event.type === 'room-settings') return event.roomId;
  return event.type === 'channel-reaction' ? JSON.stringify([event.roomId, event.msgId]) : undefined;
}

/** A large room's view has hundreds of kilobytes. Between so many users everybody else is served. */
const VIEWS_A_TURN = 25;

export function createRoomEvents({ rules, live, federation }: EventNeeds) {
  const { sendAway, settled } = createAwayEvents(federation);
  const turn = createTurns();
  /** The newest view of each room that is being told here, and to whom it has yet to go. */
  const telling = new Map<string, { left: Set<string>; eventFor: ViewEvents }>();

  const audienceOf = createAudiences(rules);

  /** `eventFor` is there where not all may see the same of it. */
  function tellAway(
    { away }: Audience,
    event: RealtimeFrame,
    { except = '', durable = false, eventFor }: AwayOptions = {},
  ): void {
    if (away.size === 0) return;
    // Each of them gets a signed request of his own, and a room's view may name ten thousand members.
    const bytes = shareCanonicalBytes(event);
    const sent = { ev: event, eventFor, bytes, durable, stateOf: stateOf(event) };
    for (const [domain, all] of away) {
      const users = all.filter((userId) => userId !== except);
      if (users.length > 0) sendAway(domain, users, sent);
    }
  }

  function notifyAudience(audience: Audience, event: RealtimeFrame, except = '', durable = false): number {
    const { here } = audience;
    for (const userId of live.openAmong(here)) if (userId !== except) live.notifyEvent(userId, event);
    tellAway(audience, event, { except, durable });
    return here.size - Number(here.has(except));
  }

  /** What changes while the view is being told goes out as one view, first to those who have waited longest. */
  async function tellHere(room: RoomRecord, eventFor: ViewEvents): Promise<void> {
    const { here } = audienceOf(room);
    const waiting = telling.get(room.id);
    const left = (waiting?.left ?? new Set()).intersection(here).union(live.openAmong(here));
    telling.set(room.id, { left, eventFor });
    if (waiting) return;
    for (let view = telling.get(room.id); view?.left.size; view = telling.get(room.id)) {
      for (const userId of view.left.values().take(VIEWS_A_TURN)) {
        view.left.delete(userId);
        live.notifyEvent(userId, view.eventFor(userId));
      }
      if (view.left.size > 0) await turn();
    }
    telling.delete(room.id);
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
      const eventFor = viewEvents(room);
      tellAway(audienceOf(room), eventFor(room.owner), {
        eventFor: hidesReaders(room) ? eventFor : undefined,
      });
      void tellHere(room, eventFor);
    },
    /** Resolves when all events for users elsewhere are sent, or wait in the outbox. */
    eventsSettled: settled,
  };
}

export type RoomEvents = ReturnType<typeof createRoomEvents>;
