/** While a server can't be reached, what waits for it in the outbox goes through dead drops, in its order. */
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import type { FederationStore, QueuedPost } from '../store/index.ts';
import { type Attempt, signedAt } from './attempt.ts';
import { peerNotes } from './peer-notes.ts';
import { type RoomsNow, roomEventNow } from './room-event-now.ts';

/** A server that nobody has written to since is tried directly again. */
const BLOCKED_MS = 600_000;
/** When the nodes refuse, they are left alone until the next pass of the outbox. */
const REFUSED_MS = 15_000;
const UNREACHABLE_MS = 60_000;
const MAX_REFUSALS = 3;
const AT_ONCE = 8;
/** Receivers take a packet for 30 days after its signature, and it may lie on the nodes for a week. */
const FIRST_SIGNATURE_MS = 21 * 86_400_000;
const MAX_PACKET = 15 * 1024 * 1024 - 1024;

interface SecondRoadNeeds {
  /** Null while this server uses no nodes. */
  deadDrops: () => DeadDrops | null;
  store: FederationStore & RoomsNow;
  attempt: Attempt;
  log: (line: string) => void;
  now: () => number;
}

/** "pointless": without a node, or without the key of that server, nothing for it can be placed. */
type Outcome = 'placed' | 'refused' | 'pointless';

/** No node takes it, ever: it waits for the direct path, and nothing waits for it. */
const isTooLarge = ({ body }: QueuedPost): boolean => JSON.stringify(body).length > MAX_PACKET;

/** Requests to one user keep their order; others need not wait for them. */
const laneOf = ({ body }: QueuedPost): string => String(body.to ?? body.userId ?? '');

export function createSecondRoad({ deadDrops, store, attempt, log, now }: SecondRoadNeeds) {
  const blocked = peerNotes(BLOCKED_MS, now);
  // Since before the start: what is written now must not pass it.
  for (const { domain } of store.waitingUsers()) blocked.set(domain, true);
  const refused = peerNotes(REFUSED_MS, now);
  /** Servers to which this road does not lead: nobody knows their keys, or they look into no mailbox. */
  const unreachable = peerNotes(UNREACHABLE_MS, now);
  const held = new Set<string>();
  const runs = new Map<string, Promise<void>>();
  const waiting = new Map<string, (replicas: number | null) => void>();

  /**
   * What is to be sealed of a request that has waited; null when there is nothing left to tell. With the signature that it
   * got first, while that lasts: then the other server knows a repeat, by whatever road it comes.
   */
  function asItStands(request: Pick<QueuedPost, 'domain' | 'path' | 'body'>): Fields | null {
    const { body } = request;
    const current = roomEventNow(store, request);
    const lasts = now() - signedAt(body) < FIRST_SIGNATURE_MS;
    if (!current || (lasts && isDeepStrictEqual(current, body))) return current;
    return attempt.signAgain(request, current);
  }

  async function place(nodes: DeadDrops, item: QueuedPost): Promise<Outcome> {
    const { id, domain, path } = item;
    try {
      const body = asItStands(item);
      if (!body) {
        store.removeOutbox(id);
        return 'placed';
      }
      // A full disk has to show now: what can't be noted afterwards would be placed anew in every pass.
      store.countOutboxTry(id);
      const placing = await nodes.send(domain, path, body);
      if (!placing.ok) {
        if (!('reason' in placing)) return 'refused';
        if (placing.reason === 'no-pubkey') unreachable.set(domain, true);
        return 'pointless';
      }
      if (!held.has(domain)) store.placeOutbox(id, placing.msgId);
      waiting.get(id)?.(placing.replicas);
      // The next one for this user could otherwise be found before it.
      await placing.settled;
      return 'placed';
    } catch (error) {
      log(`[federation] ⚠ тайники → ${domain}: ${errorMessage(error)}`);
      return 'refused';
    }
  }

  async function carryAll(domain: string, nodes: DeadDrops): Promise<void> {
    const tried = new Set<string>();
    const lanes = new Map<string, Promise<void>>();
    /** Whose requests have to wait behind one that was refused, such as the news that a chat was erased. */
    const stuck = new Set<string>();
    /** How far each line has been tried. */
    const after = new Map<string, number>();
    /** The newest request of each line in which all had been tried. What stays there may be long, and is read once. */
    const ends = new Map<string, string | null>();
    let refusals = 0;
    const isOver = (): boolean => refusals >= MAX_REFUSALS || held.has(domain);

    /** Places are given out again, so a line is looked through from its beginning before it counts as empty. */
    function nextOf(line: string): QueuedPost | null {
      const end = store.lastOutbox(domain, line);
      if (end === ends.get(line)) return null;
      for (const from of new Set([after.get(line) ?? 0, 0])) {
        let item = store.nextOutbox(domain, from, Number.MAX_SAFE_INTEGER, line);
        while (item && (tried.has(item.id) || stuck.has(laneOf(item))))
          item = store.nextOutbox(domain, item.place, Number.MAX_SAFE_INTEGER, line);
        if (item) return item;
      }
      ends.set(line, end);
      return null;
    }

    /** Users take turns: nobody's many requests keep those of others waiting. Null when all have been tried. */
    function* inTurns(): Generator<QueuedPost | null> {
      for (;;) {
        let isEmpty = true;
        for (const line of store.outboxLines(domain)) {
          const item = nextOf(line);
          if (!item) continue;
          isEmpty = false;
          after.set(line, item.place);
          yield item;
        }
        if (isEmpty) yield null;
      }
    }
    const requests = inTurns();

    for (;;) {
      const item = isOver() ? null : requests.next().value;
      if (!item) {
        // Nothing may come between this look and the end of the run, or it would wait for the next pass.
        if (lanes.size === 0) break;
        await Promise.race(lanes.values());
        continue;
      }
      const lane = laneOf(item);
      while (lanes.has(lane) || lanes.size >= AT_ONCE)
        await (lanes.get(lane) ?? Promise.race(lanes.values()));
      // It may have been taken back meanwhile.
      if (isOver() || stuck.has(lane) || !store.hasOutbox(item.id)) continue;
      tried.add(item.id);
      const placed = place(nodes, item).then((outcome) => {
        refusals = outcome === 'placed' ? 0 : refusals + (outcome === 'refused' ? 1 : MAX_REFUSALS);
        lanes.delete(lane);
        if (outcome !== 'placed' && !isTooLarge(item)) stuck.add(lane);
      });
      lanes.set(lane, placed);
    }
    if (refusals > 0) refused.set(domain, true);
    runs.delete(domain);
  }

  /** Places what waits for a blocked server. Gives the number of copies of the request `id`, or null when it still waits. */
  async function carry(domain: string, id?: string): Promise<number | null> {
    const nodes = deadDrops();
    if (!nodes || !blocked.has(domain) || refused.has(domain) || unreachable.has(domain)) return null;
    const { promise, resolve } = Promise.withResolvers<number | null>();
    if (id) waiting.set(id, resolve);
    let run = runs.get(domain);
    if (!run) {
      // Not before it is noted: with nothing to do it ends, and is forgotten, at once.
      run = Promise.resolve()
        .then(() => carryAll(domain, nodes))
        .catch((error) => {
          runs.delete(domain);
          log(`[federation] ⚠ тайники → ${domain}: ${errorMessage(error)}`);
        });
      runs.set(domain, run);
    }
    try {
      return await Promise.race([promise, run.then(() => null)]);
    } finally {
      if (id) waiting.delete(id);
    }
  }

  return {
    /** Whether there is one: this server uses dead drops. */
    isThere: (): boolean => deadDrops() !== null,
    /** Whether requests to this server take the second road at once, without a try at the direct one. */
    isBlocked: (domain: string): boolean =>
      deadDrops() !== null && blocked.has(domain) && !unreachable.has(domain),
    /** Whether it answers again, and what waits for it goes out straight. */
    isHeld: (domain: string): boolean => held.has(domain),
    blocked: (): string[] => (deadDrops() ? [...blocked.keys()] : []),
    block: (domain: string): void => void blocked.set(domain, true),
    unblock: (domain: string): void => void blocked.delete(domain),
    /**
     * Leaves what waits for this server to the direct path until the returned function is called: what moved to the nodes
     * meanwhile would be passed by the next.
     */
    hold(domain: string): () => void {
      held.add(domain);
      return () => void held.delete(domain);
    },
    carry,
    asItStands,
  };
}

export type SecondRoad = ReturnType<typeof createSecondRoad>;
