/** Room events for users of this server. Thousands of them are told in steps, some after the others in each room. */
import type { Owner } from '@tarvesk/basics';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Live } from '../realtime/index.ts';

/** Writing to a socket takes some 30 µs, and a large room's view has hundreds of kilobytes. */
const USERS_A_TURN = 50;
/** Of one room. Whoever changes it faster than that waits for its readers, and nobody else does. */
const MAX_WAITING = 20;

interface HereEvent {
  readonly event: RealtimeFrame;
  /** What the event tells the present state of: an older one that still waits needs no telling. */
  readonly stateOf: string | undefined;
  readonly left: Set<string>;
}

interface Lane {
  readonly payer: Owner;
  readonly events: HereEvent[];
  /** Who waits to change the room. */
  readonly writers: Map<string, (() => void)[]>;
}

export function createHereEvents(live: Pick<Live, 'notifyEvent' | 'openAmong'>) {
  const lanes = new Map<string, Lane>();

  /** Those who wait for the first event hear all that there is for them: it leaves in one piece. */
  function tellSome({ events }: Lane): void {
    for (const userId of events[0]?.left.values().take(USERS_A_TURN) ?? [])
      for (const { left, event } of events) if (left.delete(userId)) live.notifyEvent(userId, event);
  }

  /** They take turns, or an honest one would wait for all that another has to say. */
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
        // He is struck off already: the others hear of it all the same, and its writers don't wait for ever.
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
    // Whoever has waited longest comes first, and whoever has left the room hears nothing more of it.
    const left = waiting ? waiting.left.intersection(users).union(open) : open;
    left.delete(except);
    events.push({ ...event, left });
    if (known) return;
    lanes.set(roomId, lane);
    void run(roomId, lane);
  }

  return {
    tellHere,
    /** Resolves when the user may change the room: its readers know nearly all that came before. */
    async caughtUp(roomId: string, userId: string): Promise<void> {
      const lane = lanes.get(roomId);
      if (!lane || lane.events.length < MAX_WAITING) return;
      await new Promise<void>((goOn) => {
        lane.writers.set(userId, [...(lane.writers.get(userId) ?? []), goOn]);
      });
    },
  };
}
