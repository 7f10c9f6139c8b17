/**
 * Room events for users of other homeservers. What waits for a room's people at one server leaves in one request, and the next
 * when that is answered: so events arrive in their order, and a busy room costs that server no more exchanges than a quiet one.
 */
import { createTurns, HeldBytes, type HeldPart, type Owner, type Turns } from '@tarvesk/basics';
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import { type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import { CHANNEL_EVENT, eventsIn, type Federation, type RoomNews } from '../federation/index.ts';

/** Rooms at one server: of these an owner has a quarter, or somebody with hundreds would keep the posts of all others waiting. */
const PLACES = { places: 64, isLong: true };
/** In one request. The other server passes each user's event on by itself. */
const MAX_TOLD = 5000;
const MAX_BYTES = 256 * 1024;
/** Of views that differ by user, with what they have in common: an older server gets each by itself. */
const MAX_VIEWS_BYTES = 8 * 1024 * 1024;
/** Users told at once on a server that takes events one by one only, or that is silent. */
const AT_ONCE = 64;
/**
 * Of events that wait here for a slow server. Beyond it the owner with most of them loses the oldest of his busiest room: devices
 * read the room again.
 */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** What each user takes there who is still to hear of an event. */
const USER_BYTES = 32;
/** Put into the outbox while the server is silent. The rest of its room there is for events that must arrive. */
const MAX_QUEUED_BYTES = 8 * 1024 * 1024;

export interface AwayEvent {
  /** Ends with the room's owner and the room. */
  readonly payer: Owner;
  /** The same object for all who are told the same. */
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
  readonly users: Set<string>;
}

interface Lane {
  /** By owner and room. What must arrive weighs nothing, and so is never dropped. */
  readonly waiting: HeldBytes<Waiting>;
  readonly inTurn: Turns;
  /** By room. */
  readonly underway: Map<string, Promise<void>>;
  /** Since the server last answered. */
  queuedBytes: number;
}

const newLane = (): Lane => ({
  waiting: new HeldBytes(MAX_WAITING_BYTES, () => {}),
  inTurn: createTurns(PLACES),
  underway: new Map(),
  queuedBytes: 0,
});

const remarksIn = ([owner = '', roomId]: Owner): Owner => [owner, `${roomId} remarks`];

/** In the order in which they are told. */
const waitingIn = ({ waiting }: Lane, room: Owner): readonly HeldPart<Waiting>[] => [
  ...waiting.of(room),
  ...waiting.of(remarksIn(room)),
];

/** As many as fit into a request. What must arrive takes another road. */
function firstOf(waiting: readonly HeldPart<Waiting>[]): Waiting[] {
  const events = waiting.map(({ thing }) => thing);
  let bytes = 0;
  const end = events.findIndex((event, place) => {
    bytes += event.bytes;
    return place > 0 && (bytes > MAX_BYTES || event.durable !== events[0]?.durable);
  });
  return end < 0 ? events : events.slice(0, end);
}

/** Everybody hears all that there is for him: those who wait for the first event come first. */
function takeNews(roomId: string, waiting: readonly Waiting[]): RoomNews {
  const numbers = new Map<object, number>();
  const tell: Record<string, number[]> = {};
  const events: object[] = [];
  let room: Fields | undefined;
  let [told, bytes] = [0, 0];
  /** Without what the first view of the room says as well, such as its picture. */
  function ownOf(event: object): object {
    const { room: view } = fieldsOf(event);
    if (!isFields(view)) return event;
    const common = room ?? view;
    room = common;
    const own = Object.entries(view).filter(([name, value]) => value !== common[name]);
    return { ...event, room: Object.fromEntries(own) };
  }
  function numberOf(event: object, size: number): number {
    const number = numbers.get(event) ?? events.push(ownOf(event)) - 1;
    if (!numbers.has(event)) bytes += size;
    numbers.set(event, number);
    return number;
  }
  for (const userId of waiting.values().flatMap(({ users }) => users)) {
    const his = waiting.filter(({ users }) => users.delete(userId));
    tell[userId] = his.map(({ eventFor, bytes: size }) => numberOf(eventFor(userId), size));
    told += his.length;
    if (told >= MAX_TOLD || (bytes > MAX_VIEWS_BYTES && events.length > waiting.length)) break;
  }
  return { roomId, ...(room && { room }), events, tell };
}

export function createAwayEvents(federation: Pick<Federation, 'federationPost' | 'federationTell'>) {
  const { federationPost, federationTell } = federation;
  const lanes = new Map<string, Lane>();

  async function tellEach(domain: string, lane: Lane, payer: Owner, news: RoomNews, durable: boolean) {
    const event = eventsIn(news);
    async function tellOne(to: string, ev: object): Promise<void> {
      await turnOfRoom(payer);
      const bytes = shareCanonicalBytes(ev);
      const queue = durable || lane.queuedBytes + bytes <= MAX_QUEUED_BYTES;
      const request = { to, ev, ...(durable && { durable }) };
      const result = await federationPost(domain, CHANNEL_EVENT, request, { queue, isAfterthought: durable });
      if (result.ok) lane.queuedBytes = 0;
      else if (result.queued) lane.queuedBytes += bytes;
    }
    const users = Object.entries(news.tell).values();
    async function tellNext(): Promise<void> {
      for (const [to, numbers] of users) for (const number of numbers) await tellOne(to, event(number));
    }
    await Promise.all(Array.from({ length: AT_ONCE }, tellNext));
  }

  async function tellSome(domain: string, lane: Lane, room: Owner, payer: Owner): Promise<void> {
    // Each request is signed with all events in it: between two of them everybody else is served.
    await turnOfRoom(payer);
    const waiting = waitingIn(lane, room);
    const events = firstOf(waiting);
    const durable = events[0]?.durable === true;
    const news = takeNews(String(room[1]), events);
    for (const part of waiting) if (part.thing.users.size === 0) part.end();
    // They have had to give way.
    if (news.events.length === 0) return;
    if (durable || !(await federationTell(domain, news))) await tellEach(domain, lane, payer, news, durable);
    else lane.queuedBytes = 0;
  }

  async function tellAll(domain: string, lane: Lane, room: Owner, payer: Owner): Promise<void> {
    do {
      // An event that can't be made keeps no later one here.
      await lane.inTurn(room, () => tellSome(domain, lane, room, payer)).catch(() => {});
    } while (waitingIn(lane, room).length > 0);
    lane.underway.delete(room.join(' '));
    if (lane.underway.size === 0 && lane.queuedBytes === 0) lanes.delete(domain);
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
    // Of a large room that changes often, the views alone would keep its posts waiting for hours.
    if (stateOf !== undefined) earlier.find(({ thing }) => thing.stateOf === stateOf)?.end();
    const place = lane.waiting.hold(line, { ...event, users: new Set(users) });
    if (!durable) place.set(bytes + USER_BYTES * users.length);
    const name = room.join(' ');
    if (!lane.underway.has(name)) lane.underway.set(name, tellAll(domain, lane, room, payer));
  }

  return {
    sendAway,
    /** Resolves when everybody has been told, or their news waits in the outbox. */
    async settled(): Promise<void> {
      const underway = () => [...lanes.values()].flatMap((lane) => [...lane.underway.values()]);
      for (let all = underway(); all.length > 0; all = underway()) await Promise.all(all);
    },
  };
}
