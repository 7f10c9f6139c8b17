/** Places requests that wait for a silent homeserver on dead-drop nodes, in their order. */
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import type { FederationStore, QueuedPost } from '../store/index.ts';
import { type Attempt, signedAt } from './attempt.ts';
import { peerNotes } from './peer-notes.ts';
import { type RoomsNow, roomEventNow } from './room-event-now.ts';

/** How long a homeserver counts as silent after the last try. Then a request is sent to it directly again. */
const BLOCKED_MS = 600_000;
/** How long no request for a homeserver is placed after nodes have refused some: until the next pass of the outbox. */
const REFUSED_MS = 15_000;
const UNREACHABLE_MS = 60_000;
const MAX_REFUSALS = 3;
const AT_ONCE = 8;
/**
 * How old a request's first signature may be before the request is signed again. Receivers take a packet until 30 days
 * after its signature, and it may lie on the nodes for a week.
 */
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

/**
 * The result of placing a request. `pointless`: no request to this homeserver can be placed, since there is no node, or
 * nobody knows the homeserver's key.
 */
type Outcome = 'placed' | 'refused' | 'pointless';

/**
 * Whether a request is too large for any node. It waits until the homeserver answers directly, and holds up no other
 * request.
 */
const isTooLarge = ({ body }: QueuedPost): boolean => JSON.stringify(body).length > MAX_PACKET;

/** The user whom the request reaches. Only requests to one user have to keep their order. */
const laneOf = ({ body }: QueuedPost): string => String(body.to ?? body.userId ?? '');

export function createSecondRoad({ deadDrops, store, attempt, log, now }: SecondRoadNeeds) {
  const blocked = peerNotes(BLOCKED_MS, now);
  // Requests have waited for these homeservers since before the start. They count as silent at first, so that new
  // requests don't pass the old ones.
  for (const { domain } of store.waitingUsers()) blocked.set(domain, true);
  const refused = peerNotes(REFUSED_MS, now);
  /** Homeservers that can't be reached over dead-drop nodes: their keys are unknown, or they don't use these nodes. */
  const unreachable = peerNotes(UNREACHABLE_MS, now);
  const held = new Set<string>();
  const runs = new Map<string, Promise<void>>();
  const waiting = new Map<string, (replicas: number | null) => void>();

  /**
   * The body of a waiting request with the present state. Null when there is nothing left to tell. An unchanged body
   * keeps its first signature while that is valid, so that the other homeserver recognises a repeat.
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
      // The try is counted before the request is placed, since that fails on a full disk. A request that is placed
      // without being noted would be placed again in every pass.
      store.countOutboxTry(id);
      const placing = await nodes.send(domain, path, body);
      if (!placing.ok) {
        if (!('reason' in placing)) return 'refused';
        if (placing.reason === 'no-pubkey') unreachable.set(domain, true);
        return 'pointless';
      }
      if (!held.has(domain)) store.placeOutbox(id, placing.msgId);
      waiting.get(id)?.(placing.replicas);
      // The next request for this user waits until all copies of this one are on the nodes. Otherwise it could be found
      // first.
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
    /**
     * The users for whom a request was refused. Later requests for them wait: a message must not arrive before the news
     * that its chat was erased.
     */
    const stuck = new Set<string>();
    /** Up to which place each sender's line was tried. */
    const after = new Map<string, number>();
    /**
     * The last request of each line that was tried to its end. The line may be long, so it is read again only when
     * another request stands last.
     */
    const ends = new Map<string, string | null>();
    let refusals = 0;
    const isOver = (): boolean => refusals >= MAX_REFUSALS || held.has(domain);

    /**
     * The next request of a line that was not tried yet. A new request may stand before those that were tried, so the
     * line is searched from its beginning before it counts as done.
     */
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

    /**
     * Gives one request of each sender in turn, so that a sender with many doesn't keep the others waiting. Null when
     * all have been tried.
     */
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
        // The run ends right after this look, without a pause. A request written in between would have to wait for the
        // next pass.
        if (lanes.size === 0) break;
        await Promise.race(lanes.values());
        continue;
      }
      const lane = laneOf(item);
      while (lanes.has(lane) || lanes.size >= AT_ONCE)
        await (lanes.get(lane) ?? Promise.race(lanes.values()));
      // The sender may have taken the request back before its turn came.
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

  /**
   * Places on nodes what waits for a silent homeserver. Returns how many nodes have the request `id`, or null when it
   * still waits.
   */
  async function carry(domain: string, id?: string): Promise<number | null> {
    const nodes = deadDrops();
    if (!nodes || !blocked.has(domain) || refused.has(domain) || unreachable.has(domain)) return null;
    const { promise, resolve } = Promise.withResolvers<number | null>();
    if (id) waiting.set(id, resolve);
    let run = runs.get(domain);
    if (!run) {
      // The run is entered into `runs` before it begins, since a run with nothing to do removes itself at once.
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
    /** Whether this server uses dead-drop nodes. */
    isThere: (): boolean => deadDrops() !== null,
    /** Whether requests to this homeserver go to dead-drop nodes at once, without a direct try. */
    isBlocked: (domain: string): boolean =>
      deadDrops() !== null && blocked.has(domain) && !unreachable.has(domain),
    /** Whether the homeserver answers again, and is being sent what has waited for it. */
    isHeld: (domain: string): boolean => held.has(domain),
    blocked: (): string[] => (deadDrops() ? [...blocked.keys()] : []),
    block: (domain: string): void => void blocked.set(domain, true),
    unblock: (domain: string): void => void blocked.delete(domain),
    /**
     * Keeps requests to this homeserver off the nodes until the returned function is called. They are being sent
     * directly, and one that went to the nodes now would arrive after later ones.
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
