/**
 * While a server can't be reached, what waits for it in the outbox goes through dead drops, in its order. It stays here
 * until that server has confirmed it: nodes lose, withhold and lie.
 */
import { isDeepStrictEqual } from 'node:util';
import { BoundedMap, errorMessage, within } from '@tarvesk/platform';
import type { Envelope, Fields } from '@tarvesk/wire';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import type { Delivery } from '../delivery/index.ts';
import type { PlacedItem, PlacedPost, Store } from '../store/index.ts';
import { type Attempt, SEND, signerOf } from './attempt.ts';
import { roomEventNow } from './room-event-now.ts';

export interface SecondRoad {
  /** Whether there is one: this server uses dead drops. */
  isThere(): boolean;
  /** Whether requests to this server take the second road at once, without a try at the direct one. */
  isBlocked(domain: string): boolean;
  blocked(): string[];
  block(domain: string): void;
  unblock(domain: string): void;
  /** Places what waits for a blocked server. Gives the number of copies of the request `id`, or null when it still waits. */
  carry(domain: string, id?: string): Promise<number | null>;
  /** The direct path is back: messages that are not confirmed go out once more, or later ones would pass them. */
  deliverPlaced(domain: string): Promise<void>;
  /** Looks for confirmations, and places anew what has long had none. */
  lookAfter(): Promise<void>;
}

const MAX_PEERS = 10_000;
/** A server that nobody has written to since is tried directly again. */
const BLOCKED_MS = 600_000;
/** When the nodes refuse, they are left alone until the next pass of the outbox. */
const REFUSED_MS = 15_000;
const MAX_REFUSALS = 3;
const AT_ONCE = 8;
const MAX_PACKET = 15 * 1024 * 1024 - 1024;
const LOOKED_AT_ONCE = 500;
const LOOK_MS = 20_000;
const HOUR_MS = 3_600_000;
const DIRECT_MS = 5000;

interface SecondRoadNeeds {
  /** Null while this server uses no nodes. */
  deadDrops: () => DeadDrops | null;
  store: Pick<
    Store,
    | 'nextOutbox'
    | 'placeOutbox'
    | 'duePlaced'
    | 'placedAnew'
    | 'lookAgainAt'
    | 'removeOutbox'
    | 'nextPlacedMessage'
    | 'getRoom'
    | 'getChannelPost'
  >;
  attempt: Attempt;
  dlvNotify: Delivery['dlvNotify'];
  log: (line: string) => void;
  now: () => number;
}

/** "pointless": without a node, or without the key of that server, nothing for it can be placed. */
type Outcome = 'placed' | 'refused' | 'pointless';

/** No node takes it, ever: it waits for the direct path, and nothing waits for it. */
const isTooLarge = ({ body }: PlacedPost): boolean => JSON.stringify(body).length > MAX_PACKET;

/** Requests to one user keep their order; others need not wait for them. */
const laneOf = ({ body }: PlacedPost): string => String(body.to ?? body.userId ?? '');

export function createSecondRoad({
  deadDrops,
  store,
  attempt,
  dlvNotify,
  log,
  now,
}: SecondRoadNeeds): SecondRoad {
  const blocked = new BoundedMap<string, true>({ max: MAX_PEERS, ttlMs: BLOCKED_MS, now });
  const refused = new BoundedMap<string, true>({ max: MAX_PEERS, ttlMs: REFUSED_MS, now });
  const runs = new Map<string, Promise<void>>();
  const waiting = new Map<string, (replicas: number | null) => void>();

  /**
   * With the signature that it got first: then the other server knows a repeat, by whatever road it comes. Null when
   * there is nothing left to tell.
   */
  function asItStands({ domain, path, body }: Pick<PlacedPost, 'domain' | 'path' | 'body'>): Fields | null {
    const current = roomEventNow(store, { path, body });
    if (!current || isDeepStrictEqual(current, body)) return current;
    return attempt.sign(domain, path, current, signerOf(body));
  }

  async function place(nodes: DeadDrops, item: PlacedPost): Promise<Outcome> {
    const { id, domain, path } = item;
    try {
      const body = asItStands(item);
      if (!body) {
        store.removeOutbox(id);
        return 'placed';
      }
      const placing = await nodes.send(domain, path, body);
      if (!placing.ok) return 'reason' in placing ? 'pointless' : 'refused';
      store.placeOutbox(id, placing.msgId);
      waiting.get(id)?.(placing.replicas);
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
    let [after, refusals] = [0, 0];

    /** Places are given out again, so the list is looked through from its beginning before it counts as empty. */
    function next(): PlacedPost | null {
      for (const from of new Set([after, 0])) {
        let item = store.nextOutbox(domain, from, Number.MAX_SAFE_INTEGER);
        while (item && (tried.has(item.id) || stuck.has(laneOf(item))))
          item = store.nextOutbox(domain, item.place, Number.MAX_SAFE_INTEGER);
        if (item) return item;
      }
      return null;
    }

    for (;;) {
      const item = refusals < MAX_REFUSALS ? next() : null;
      if (!item) {
        // Nothing may come between this look and the end of the run, or it would wait for the next pass.
        if (lanes.size === 0) break;
        await Promise.race(lanes.values());
        continue;
      }
      const lane = laneOf(item);
      if (lanes.has(lane) || lanes.size >= AT_ONCE) {
        await (lanes.get(lane) ?? Promise.race(lanes.values()));
        continue;
      }
      tried.add(item.id);
      after = item.place;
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

  async function carry(domain: string, id?: string): Promise<number | null> {
    const nodes = deadDrops();
    if (!nodes || !blocked.has(domain) || refused.has(domain)) return null;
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

  /** True when the other server has it, or has refused it for good. */
  async function sendDirectly({ domain, path, body }: PlacedItem): Promise<boolean> {
    const signed = attempt.sign(domain, path, body, signerOf(body));
    const outcome = await attempt.attempt(domain, path, signed, DIRECT_MS);
    if (outcome.kind === 'gone') dlvNotify(body as Envelope, 'gone', outcome.gone);
    return outcome.kind !== 'failed' && outcome.kind !== 'silent';
  }

  async function lookAfterOne(nodes: DeadDrops, item: PlacedItem): Promise<void> {
    const age = now() - item.placedAt;
    // After one hour, two, four: a server that is off for days shall not find dozens of copies.
    if (age >= Math.max(HOUR_MS, item.placedAt - item.at)) {
      if (item.path === SEND && !blocked.has(item.domain) && (await sendDirectly(item))) {
        store.removeOutbox(item.id);
        return;
      }
      const body = asItStands(item);
      const placing = body && (await nodes.send(item.domain, item.path, body));
      if (!placing) {
        store.removeOutbox(item.id);
        return;
      }
      if (placing.ok) {
        store.placedAnew(item.id, placing.msgId);
        return;
      }
    }
    store.lookAgainAt(item.id, now() + Math.min(HOUR_MS, Math.max(LOOK_MS, age)));
  }

  async function lookAfterDomain(nodes: DeadDrops, domain: string, items: PlacedItem[]): Promise<void> {
    const confirmed = await nodes.confirmed(
      domain,
      items.map(({ blob }) => blob),
    );
    for (const item of items) {
      if (confirmed.has(item.blob)) store.removeOutbox(item.id);
      else await lookAfterOne(nodes, item);
    }
  }

  return {
    isThere: () => deadDrops() !== null,
    isBlocked: (domain) => deadDrops() !== null && blocked.has(domain),
    blocked: () => (deadDrops() ? [...blocked.keys()] : []),
    block: (domain) => void blocked.set(domain, true),
    unblock: (domain) => void blocked.delete(domain),
    carry,

    async deliverPlaced(domain) {
      let item = store.nextPlacedMessage(domain, 0);
      for (; item; item = store.nextPlacedMessage(domain, item.place)) {
        if (!(await sendDirectly(item))) return;
        store.removeOutbox(item.id);
      }
    },

    async lookAfter() {
      const nodes = deadDrops();
      if (!nodes) return;
      const started = performance.now();
      for (let due = LOOKED_AT_ONCE; due === LOOKED_AT_ONCE && performance.now() - started < LOOK_MS; ) {
        const items = store.duePlaced(LOOKED_AT_ONCE);
        due = items.length;
        const domains = Map.groupBy(items, ({ domain }) => domain);
        // One server whose keys can't be found holds up no other.
        const looks = [...domains].map(([domain, own]) => lookAfterDomain(nodes, domain, own));
        await within(LOOK_MS, Promise.allSettled(looks));
      }
    },
  };
}
