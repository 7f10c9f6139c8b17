/**
 * Tells users of this homeserver what happens in a room. Thousands of them are told in steps, so that others are served
 * between.
 */
import type { Owner } from '@tarvesk/basics';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Live } from '../realtime/index.ts';

/** People who are told in one step. Writing to a socket takes some 30 µs. */
const USERS_A_TURN = 50;
/** Events of one room that may wait. Whoever changes the room faster than that waits for its readers. */
const MAX_WAITING = 20;

interface HereEvent {
  readonly event: RealtimeFrame;
  /** Names what the event tells the present state of. A newer event takes the place of an older one. */
  readonly stateOf: string | undefined;
  readonly left: Set<string>;
}

interface Lane {
  readonly payer: Owner;
  readonly events: HereEvent[];
  /** Changes that wait for the room's readers, by user. */
  readonly writers: Map<string, (() => void)[]>;
}

export function createHereEvents(live: Pick<Live, 'notifyEvent' | 'openAmong'>) {
  const lanes = new Map<string, Lane>();

  /** The next people in the first event's list are told all events that wait for them, in one piece. */
  function tellSome({ events }: Lane): void {
    for (const userId of events[0]?.left.values().take(USERS_A_TURN) ?? [])
      for (const { left, event } of events) if (left.delete(userId)) live.notifyEvent(userId, event);
  }

  /** Users take turns: somebody who has many changes waiting holds up nobody with one. */
  function letWriterIn({ writers }: Lane): void {
    for (const [userId, changes] of writers) {
      writers.delete(userId);
      changes.shift()?.();
      if (changes.length > 0) writers.set(userId, changes);
      return;
    }
  }

  async function run(roomId: string, lane: Lane): Promise<void> {
    const { events, writers } = lane;
    while (events.length > 0 || writers.size > 0) {
      try {
        tellSome(lane);
      } catch {
        // That user's socket failed. The others are still told.
      }
      for (; events[0]?.left.size === 0; events.shift()) letWriterIn(lane);
      if (events.length === 0) letWriterIn(lane);
      if (events.length > 0 || writers.size > 0) await turnOfRoom(lane.payer);
    }
    lanes.delete(roomId);
  }

  function tellHere(
    roomId: string,
    users: ReadonlySet<string>,
    { except, payer, ...event }: Omit<HereEvent, 'left'> & { except: string; payer: Owner },
  ): void {
    const known = lanes.get(roomId);
    const lane: Lane = known ?? { payer, events: [], writers: new Map() };
    const { events } = lane;
    const older = events.findIndex(({ stateOf }) => stateOf !== undefined && stateOf === event.stateOf);
    const [waiting] = older < 0 ? [] : events.splice(older, 1);
    const open = live.openAmong(users);
    // People who were still to hear of the older event come first. Those who have left the room hear nothing.
    const left = waiting ? waiting.left.intersection(users).union(open) : open;
    left.delete(except);
    events.push({ ...event, left });
    if (known) return;
    lanes.set(roomId, lane);
    void run(roomId, lane);
  }

  return {
    tellHere,
    /** Resolves when the user may change the room, since its readers have heard of nearly all earlier changes. */
    async caughtUp(roomId: string, userId: string): Promise<void> {
      const lane = lanes.get(roomId);
      if (!lane || lane.events.length < MAX_WAITING) return;
      await new Promise<void>((goOn) => {
        lane.writers.set(userId, [...(lane.writers.get(userId) ?? []), goOn]);
      });
    },
  };
}
