/**
 * Tells people on other homeservers what happens in a room.
 *
 * 1. Each room has a queue for each homeserver on which it has people. A new event goes to its end. It replaces an older event
 *    of the same state, such as the room's former view.
 * 2. The first events of the queue leave in one request, and the next ones when that is answered. So everybody hears of them in
 *    their order, and a busy room costs the homeserver no more requests than a quiet one.
 * 3. The rooms that have something to tell the same homeserver take turns, shared out by their owners.
 * 4. A homeserver of an earlier release knows no such request, and gets one for each person and event. So does a silent one:
 *    these wait in the outbox until it answers.
 * 5. When the queues for a slow homeserver grow too long, the owner with most in them loses the oldest events of his busiest
 *    room. Its readers see what they missed when their devices read the room again.
 */
import { createTurns, HeldBytes, type HeldPart, type Owner, type Turns } from '@tarvesk/basics';
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import { CHANNEL_EVENT, type Federation, type RoomNews } from '../federation/index.ts';

/** How many rooms may send to one homeserver at the same time. */
const PLACES = { places: 64, isLong: true };
/** How many notices a request may hold. An event counts once for each person who is to be told of it. */
const MAX_TOLD = 5000;
const MAX_REQUEST_BYTES = 256 * 1024;
/** The most bytes of events that wait in memory for one homeserver. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** The bytes by which each recipient makes a waiting event larger. */
const USER_BYTES = 32;
/** How many people get requests of their own at the same time. */
const PEOPLE_AT_ONCE = 64;
/** The most bytes of room events in a silent homeserver's outbox. Beyond them, only durable events are written. */
const MAX_OUTBOX_BYTES = 8 * 1024 * 1024;

export interface AwayEvent {
  readonly event: object;
  /** The size of the event's text. */
  readonly bytes: number;
  /** The owner whose share the event takes. The path ends with the room's owner and the room. */
  readonly payer: Owner;
  /** True for an event that is never dropped, such as a request for a key. */
  readonly durable: boolean;
  /** Names the state that the event shows, such as a post's reactions. A newer event of this state replaces it. */
  readonly stateOf?: string | undefined;
}

interface Waiting extends AwayEvent {
  readonly users: readonly string[];
}

interface Peer {
  readonly domain: string;
  /** A queue for each room, found by the room's owner and its id. */
  readonly queues: HeldBytes<Waiting>;
  readonly inTurn: Turns;
  /** By room: resolves when its queue is empty. */
  readonly emptying: Map<string, Promise<void>>;
  /** The bytes of room events in the outbox since the homeserver last answered. */
  outboxBytes: number;
}

const newPeer = (domain: string): Peer => ({
  domain,
  queues: new HeldBytes(MAX_WAITING_BYTES, () => {}),
  inTurn: createTurns(PLACES),
  emptying: new Map(),
  outboxBytes: 0,
});

/** Takes as many events off the front of the queue as fit into one request. Durable ones and others never share one. */
function takeFirst(queue: readonly HeldPart<Waiting>[]): Waiting[] {
  let [bytes, told] = [0, 0];
  const end = queue.findIndex(({ thing }, place) => {
    bytes += thing.bytes;
    told += thing.users.length;
    const isFull = bytes > MAX_REQUEST_BYTES || told > MAX_TOLD;
    return place > 0 && (isFull || thing.durable !== queue[0]?.thing.durable);
  });
  const taken = queue.slice(0, end < 0 ? queue.length : end);
  for (const part of taken) part.end();
  return taken.map(({ thing }) => thing);
}

function newsOf(roomId: string, waiting: readonly Waiting[]): RoomNews {
  const tell: Record<string, number[]> = {};
  for (const [number, { users }] of waiting.entries())
    for (const userId of users) {
      tell[userId] ??= [];
      tell[userId].push(number);
    }
  return { roomId, events: waiting.map(({ event }) => event), tell };
}

export function createAwayEvents(federation: Pick<Federation, 'federationPost' | 'federationTell'>) {
  const { federationPost, federationTell } = federation;
  const peers = new Map<string, Peer>();

  async function tellOne(peer: Peer, to: string, { event: ev, payer, durable }: Waiting): Promise<void> {
    await turnOfRoom(payer);
    const bytes = shareCanonicalBytes(ev);
    const queue = durable || peer.outboxBytes + bytes <= MAX_OUTBOX_BYTES;
    const request = { to, ev, ...(durable && { durable }) };
    const options = { queue, isAfterthought: durable };
    const result = await federationPost(peer.domain, CHANNEL_EVENT, request, options);
    if (result.ok) peer.outboxBytes = 0;
    else if (result.queued) peer.outboxBytes += bytes;
  }

  async function tellOneByOne(peer: Peer, waiting: readonly Waiting[], { tell }: RoomNews): Promise<void> {
    const people = Object.entries(tell).values();
    async function tellNext(): Promise<void> {
      for (const [userId, numbers] of people)
        for (const number of numbers) {
          const event = waiting[number];
          if (event) await tellOne(peer, userId, event);
        }
    }
    await Promise.all(Array.from({ length: PEOPLE_AT_ONCE }, tellNext));
  }

  async function tellFirst(peer: Peer, room: Owner, payer: Owner): Promise<void> {
    // Each request is signed, which takes long. So others are served before it.
    await turnOfRoom(payer);
    const waiting = takeFirst(peer.queues.of(room));
    const [first] = waiting;
    // All events may have been dropped while the room waited for its turn.
    if (!first) return;
    const news = newsOf(String(room[1]), waiting);
    if (!first.durable && (await federationTell(peer.domain, news))) peer.outboxBytes = 0;
    else await tellOneByOne(peer, waiting, news);
  }

  async function emptyQueue(peer: Peer, room: Owner, payer: Owner): Promise<void> {
    do {
      // An event that can't be written into the outbox is lost. The next ones are still sent.
      await peer.inTurn(room, () => tellFirst(peer, room, payer)).catch(() => {});
    } while (peer.queues.of(room).length > 0);
    peer.emptying.delete(room.join(' '));
    if (peer.emptying.size === 0 && peer.outboxBytes === 0) peers.delete(peer.domain);
  }

  return {
    /** Queues an event for people on another homeserver. The room's operation doesn't wait for them. */
    sendAway(domain: string, users: readonly string[], event: AwayEvent): void {
      const peer = peers.get(domain) ?? newPeer(domain);
      peers.set(domain, peer);
      const { payer, stateOf, bytes, durable } = event;
      // The room's owner and the room name the queue. Each further name in the path would halve the owner's share.
      const room = payer.slice(-2);
      const isOlder = ({ thing }: HeldPart<Waiting>) => stateOf !== undefined && thing.stateOf === stateOf;
      for (const older of peer.queues.of(room).filter(isOlder)) older.end();

      for (let start = 0; start < users.length; start += MAX_TOLD) {
        const some = users.slice(start, start + MAX_TOLD);
        const part = peer.queues.hold(room, { ...event, users: some });
        if (!durable) part.set(bytes + USER_BYTES * some.length);
      }
      const name = room.join(' ');
      if (!peer.emptying.has(name)) peer.emptying.set(name, emptyQueue(peer, room, payer));
    },

    /** Resolves when everybody has been told, or their events wait in the outbox. */
    async settled(): Promise<void> {
      const underway = () => [...peers.values()].flatMap(({ emptying }) => [...emptying.values()]);
      for (let all = underway(); all.length > 0; all = underway()) await Promise.all(all);
    },
  };
}
