/**
 * Room events for users of other homeservers: one request for each, a few at a time to every server. Owners take turns, and then
 * their rooms: a busy one, or somebody with hundreds, would keep the posts of all others waiting; and a room with people on a
 * thousand servers, everybody else.
 */
import { createTurns, HeldBytes, type Owner, type Turns } from '@tarvesk/basics';
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import { CHANNEL_EVENT, type Federation } from '../federation/index.ts';

/** At one server. A busy room may have them all: each is free again once that has answered, and then the others come first. */
const PLACES = { places: 64 };
/** Longer events, such as a large room's view, take long there: of these places an owner gets a quarter, and a room half of that. */
const LONG_PLACES = { places: 64, isLong: true };
const SHORT_BYTES = 8 * 1024;
/**
 * Of events that wait here for a slow server. Beyond it the owner with most of them loses the oldest of his busiest room: devices
 * read the room again.
 */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** Put into the outbox while the server is silent. The rest of its room there is for events that must arrive. */
const MAX_QUEUED_BYTES = 8 * 1024 * 1024;

export interface AwayEvent {
  /** Ends with the room's owner and the room. */
  readonly payer: Owner;
  readonly eventFor: (userId: string) => object;
  /** The size of the event's text. */
  readonly bytes: number;
  readonly durable: boolean;
  /** What the event tells the present state of: an older one that still waits needs no telling. */
  readonly stateOf?: string | undefined;
  /** It is said about a post: posts and all else come first, or they would wait minutes for what thousands have to say. */
  readonly isRemark?: boolean;
}

interface Waiting extends AwayEvent {
  readonly users: string[];
}

interface Lane {
  /** By owner and room. What must arrive weighs nothing, and so is never dropped. */
  readonly waiting: HeldBytes<Waiting>;
  readonly inTurn: Turns;
  readonly longInTurn: Turns;
  readonly underway: Set<Promise<void>>;
  /** Since the server last answered. */
  queuedBytes: number;
}

const newLane = (): Lane => ({
  waiting: new HeldBytes(MAX_WAITING_BYTES, () => {}),
  inTurn: createTurns(PLACES),
  longInTurn: createTurns(LONG_PLACES),
  underway: new Set(),
  queuedBytes: 0,
});

const remarksIn = ([owner = '', roomId]: Owner): Owner => [owner, `${roomId} remarks`];

/** What the room has to tell next comes first. */
function waitingIn({ waiting }: Lane, room: Owner) {
  const events = waiting.of(room);
  return events.length > 0 ? events : waiting.of(remarksIn(room));
}

export function createAwayEvents({ federationPost }: Pick<Federation, 'federationPost'>) {
  const lanes = new Map<string, Lane>();
  const allUnderway = () => [...lanes.values()].flatMap(({ underway }) => [...underway]);

  /** Tells the next user. What is left of the room then waits for a turn of its own. */
  function tellNext(domain: string, lane: Lane, room: Owner): void {
    const [first] = waitingIn(lane, room);
    const inTurn = first && first.thing.bytes > SHORT_BYTES ? lane.longInTurn : lane.inTurn;
    const telling = inTurn(room, async () => {
      const [place] = waitingIn(lane, room);
      const to = place?.thing.users.pop();
      if (!place || to === undefined) return;
      const { users, payer, bytes, durable, eventFor } = place.thing;
      if (users.length === 0) place.end();
      if (waitingIn(lane, room).length > 0) tellNext(domain, lane, room);
      // Each request is signed with the whole event in it: between two of them everybody else is served.
      await turnOfRoom(payer);
      const ev = eventFor(to);
      shareCanonicalBytes(ev);
      const queue = durable || lane.queuedBytes + bytes <= MAX_QUEUED_BYTES;
      const request = { to, ev, ...(durable && { durable }) };
      const result = await federationPost(domain, CHANNEL_EVENT, request, { queue, isAfterthought: durable });
      if (result.ok) lane.queuedBytes = 0;
      else if (result.queued) lane.queuedBytes += bytes;
    });
    const told = telling.finally(() => {
      lane.underway.delete(told);
      if (lane.underway.size === 0 && lane.queuedBytes === 0) lanes.delete(domain);
    });
    lane.underway.add(told);
  }

  /** Nobody waits, and failures concern nobody. */
  function sendAway(domain: string, users: readonly string[], event: AwayEvent): void {
    const lane = lanes.get(domain) ?? newLane();
    lanes.set(domain, lane);
    const { payer, stateOf, bytes, durable, isRemark } = event;
    // Without the homeserver of an owner elsewhere: each group in a path halves the places.
    const room = payer.slice(-2);
    const line = isRemark ? remarksIn(room) : room;
    const earlier = lane.waiting.of(line);
    const isSeenTo = waitingIn(lane, room).length > 0;
    // Of a large room that changes often, the views alone would keep its posts waiting for hours.
    if (stateOf !== undefined) earlier.find(({ thing }) => thing.stateOf === stateOf)?.end();
    const place = lane.waiting.hold(line, { ...event, users: [...users] });
    if (!durable) place.set(bytes);
    if (!isSeenTo) tellNext(domain, lane, room);
  }

  return {
    sendAway,
    /** Resolves when everybody has been told, or their news waits in the outbox. */
    async settled(): Promise<void> {
      for (let all = allUnderway(); all.length > 0; all = allUnderway()) await Promise.all(all);
    },
  };
}
