/** Room events for users of this server. Thousands of them are told in steps, of one event after the other in each room. */
import { createLoopTurns } from '@tarvesk/platform';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Live } from '../realtime/index.ts';

/** Writing to a socket takes some 30 µs, and a large room's view has hundreds of kilobytes. */
const USERS_A_TURN = 50;
/** Of one room. Whoever posts faster than that waits for his readers, as they do for him. */
const MAX_WAITING = 20;

interface HereEvent {
  readonly eventFor: (userId: string) => RealtimeFrame;
  /** What the event tells the present state of: an older one that still waits needs no telling. */
  readonly stateOf: string | undefined;
  readonly left: Set<string>;
}

export function createHereEvents(live: Pick<Live, 'notifyEvent' | 'openAmong'>) {
  const lanes = new Map<string, HereEvent[]>();
  const turn = createLoopTurns();

  function tellSome({ left, eventFor }: HereEvent, users: number): void {
    for (const userId of left.values().take(users)) {
      left.delete(userId);
      live.notifyEvent(userId, eventFor(userId));
    }
  }

  async function run(roomId: string, lane: HereEvent[]): Promise<void> {
    for (let [event] = lane; event; [event] = lane) {
      tellSome(event, USERS_A_TURN);
      if (event.left.size === 0) lane.shift();
      if (lane.length > 0) await turn();
    }
    lanes.delete(roomId);
  }

  return function tellHere(
    roomId: string,
    users: ReadonlySet<string>,
    { except, ...event }: Omit<HereEvent, 'left'> & { except: string },
  ): void {
    const lane = lanes.get(roomId) ?? [];
    const older = lane.findIndex(({ stateOf }) => stateOf !== undefined && stateOf === event.stateOf);
    const [waiting] = older < 0 ? [] : lane.splice(older, 1);
    const open = live.openAmong(users);
    // Whoever has waited longest comes first, and whoever has left the room hears nothing more of it.
    const left = waiting ? waiting.left.intersection(users).union(open) : open;
    left.delete(except);
    lane.push({ ...event, left });
    if (lane.length > MAX_WAITING) for (const event of lane.splice(0, 1)) tellSome(event, event.left.size);
    if (lanes.has(roomId)) return;
    lanes.set(roomId, lane);
    void run(roomId, lane);
  };
}
