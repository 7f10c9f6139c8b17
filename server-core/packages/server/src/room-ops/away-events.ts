/**
 * Room events for users of other homeservers: one request for each, a few at a time to every server. Rooms take turns, or a busy
 * one would keep the posts of all others waiting; and one with people on a thousand servers, everybody else.
 */
import { createTurns, HeldBytes, type HeldPart, type Turns } from '@tarvesk/basics';
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { turnOf } from '@tarvesk/service/shared-loop';
import { CHANNEL_EVENT, type Federation } from '../federation/index.ts';

/** At one server, of which a room gets a quarter. */
const PLACES = { places: 32, isLong: true, maxWaiting: Number.POSITIVE_INFINITY };
const AT_ONCE = 8;
/**
 * Of events that wait here for a slow server. Beyond it the room with most of them loses its oldest: devices read the room again.
 */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** Put into the outbox while the server is silent. The rest of its room there is for events that must arrive. */
const MAX_QUEUED_BYTES = 8 * 1024 * 1024;

export interface AwayEvent {
  readonly roomId: string;
  readonly eventFor: (userId: string) => object;
  /** The size of the event's text. */
  readonly bytes: number;
  readonly durable: boolean;
  /** What the event tells the present state of: an older one that still waits needs no telling. */
  readonly stateOf?: string | undefined;
}

interface Waiting extends AwayEvent {
  readonly users: string[];
  /** None for what must arrive. */
  place?: HeldPart;
}

interface Lane {
  /** By room, the oldest first. */
  readonly waiting: Map<string, Set<Waiting>>;
  readonly places: HeldBytes<Waiting>;
  readonly inTurn: Turns;
  /** How many work for each room. */
  readonly running: Map<string, number>;
  /** Since the server last answered. */
  queuedBytes: number;
}

export function createAwayEvents({ federationPost }: Pick<Federation, 'federationPost'>) {
  const lanes = new Map<string, Lane>();
  const runs = new Set<Promise<void>>();

  function newLane(): Lane {
    const waiting: Lane['waiting'] = new Map();
    const places = new HeldBytes<Waiting>(MAX_WAITING_BYTES, (event) => forget(waiting, event));
    return { waiting, places, inTurn: createTurns(PLACES), running: new Map(), queuedBytes: 0 };
  }

  function forget(waiting: Lane['waiting'], event: Waiting): void {
    event.place?.end();
    const ofRoom = waiting.get(event.roomId);
    ofRoom?.delete(event);
    if (ofRoom?.size === 0) waiting.delete(event.roomId);
  }

  /** The next user to be told, and of what. */
  function next({ waiting }: Lane, roomId: string): { to: string; event: Waiting } | null {
    const [event] = waiting.get(roomId) ?? [];
    const to = event?.users.pop();
    if (!event || to === undefined) return null;
    if (event.users.length === 0) forget(waiting, event);
    return { to, event };
  }

  /** Of a large room that changes often, the views alone would keep its posts waiting for hours. */
  function forgetOlder({ waiting }: Lane, { roomId, stateOf }: AwayEvent): void {
    const older = waiting
      .get(roomId)
      ?.values()
      .find((event) => event.stateOf === stateOf);
    if (older) forget(waiting, older);
  }

  /** In the turn in which nothing was left: whatever comes from now on is seen to by somebody else. */
  function leave(domain: string, { running, queuedBytes }: Lane, roomId: string): void {
    const left = (running.get(roomId) ?? 1) - 1;
    if (left > 0) running.set(roomId, left);
    else running.delete(roomId);
    if (running.size === 0 && queuedBytes === 0) lanes.delete(domain);
  }

  /** False when the room's events are all sent. */
  async function sendNext(domain: string, lane: Lane, roomId: string): Promise<boolean> {
    // Each request is signed with the whole event in it: between two of them everybody else is served.
    await turnOf([roomId]);
    const told = next(lane, roomId);
    if (!told) {
      leave(domain, lane, roomId);
      return false;
    }
    const { to, event } = told;
    const { bytes, durable } = event;
    const ev = event.eventFor(to);
    shareCanonicalBytes(ev);
    const queue = durable || lane.queuedBytes + bytes <= MAX_QUEUED_BYTES;
    const request = { to, ev, ...(durable && { durable }) };
    const result = await federationPost(domain, CHANNEL_EVENT, request, { queue, isAfterthought: durable });
    if (result.ok) lane.queuedBytes = 0;
    else if (result.queued) lane.queuedBytes += bytes;
    return true;
  }

  async function run(domain: string, lane: Lane, roomId: string): Promise<void> {
    while (await lane.inTurn([roomId], () => sendNext(domain, lane, roomId)));
  }

  /** Nobody waits, and failures concern nobody. */
  function sendAway(domain: string, users: readonly string[], event: AwayEvent): void {
    const lane = lanes.get(domain) ?? newLane();
    lanes.set(domain, lane);
    if (event.stateOf !== undefined) forgetOlder(lane, event);
    const added: Waiting = { ...event, users: [...users] };
    lane.waiting.set(event.roomId, (lane.waiting.get(event.roomId) ?? new Set()).add(added));
    if (!event.durable) {
      added.place = lane.places.hold([event.roomId], added);
      added.place.set(event.bytes);
    }
    const { roomId } = event;
    const already = lane.running.get(roomId) ?? 0;
    const wanted = Math.min(AT_ONCE, already + users.length);
    lane.running.set(roomId, wanted);
    for (let started = already; started < wanted; started++) {
      const running = run(domain, lane, roomId).finally(() => runs.delete(running));
      runs.add(running);
    }
  }

  return {
    sendAway,
    /** Resolves when everybody has been told, or their news waits in the outbox. */
    async settled(): Promise<void> {
      while (runs.size > 0) await Promise.all(runs);
    },
  };
}
