/**
 * Tells users of this homeserver what happens in a room. Thousands of them are told in steps, so that others are served
 * between.
 */
import type { Owner } from '@tarvesk/basics';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Live } from '../realtime/index.ts';

/** How many people are told in one step. To write to a socket takes some 30 µs. */
const USERS_A_TURN = 50;
/** How many events of a room may wait. Somebody who changes the room faster has to wait until its readers are told. */
const MAX_WAITING = 20;

interface HereEvent {
  readonly event: RealtimeFrame;
  /** Names the state that the event shows. A newer event of this state replaces it. */
  readonly stateOf: string | undefined;
  readonly left: Set<string>;
}

interface Lane {
  readonly payer: Owner;
  readonly events: HereEvent[];
  /** By user, changes of the room that wait until its readers are told of earlier ones. */
  readonly writers: Map<string, (() => void)[]>;
}

export function createHereEvents(live: Pick<Live, 'notifyEvent' | 'openAmong'>) {
  const lanes = new Map<string, Lane>();

  /** Tells some people all events that wait for them, so that each gets them in one piece. */
  function tellSome({ events }: Lane): void {
    for (const userId of events[0]?.left.values().take(USERS_A_TURN) ?? [])
      for (const { left, event } of events) if (left.delete(userId)) live.notifyEvent(userId, event);
  }

  /** Lets the next change in. Users take turns, so that somebody with many changes holds up nobody with one. */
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
        // A user's socket has failed. The others are still told.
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
    // People who had not yet heard of the older event come first. Those who have left the room hear nothing.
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
