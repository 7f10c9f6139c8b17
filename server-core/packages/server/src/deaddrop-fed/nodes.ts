/**
 * The dead-drop nodes that this homeserver uses: the operator's seeds and bridges, and those that nodes tell of.
 * Anybody can invent nodes, so one that is told of counts only once it answers under its own key.
 */
import { atRandom, DAY_MS, HOUR_MS, MINUTE_MS, tryEach, within } from '@tarvesk/basics';
import { addressBlock } from '@tarvesk/basics/address-block';
import { isHex64 } from '@tarvesk/crypto/bytes';
import {
  groupOf,
  groupOfNode,
  isFromFuture,
  type NodeRecord,
  type PlacementCandidate,
  verifyRecord,
  webEndpoint,
} from '@tarvesk/network';
import { type HostLookup, isPublicAddress } from '@tarvesk/platform';
import { isFields } from '@tarvesk/wire';
import type { CacheFile } from './cache-file.ts';
import type { NodeApi } from './node-api.ts';

export interface DropNode extends PlacementCandidate {
  /** The node's public key, 64 hex digits. */
  relayId: string;
  /** Its address without a slash at the end. */
  endpoint: string;
  /** Nodes with the same one are likely to fail together. */
  group: string;
  /** Set by the operator, and in no public list. */
  bridge?: true;
}

/** Without any node, seeds are not asked more often than this for each message that waits. */
const EMPTY_MS = 5000;
const OTHERS_MS = 500;
const MAX_NODES = 500;
/** Whoever has one address can run any number of keys there. */
const MAX_AT_ADDRESS = 4;
/** How many nodes are asked for their lists each time, and how many records of each are looked at. */
const MAX_SOURCES = 32;
const MAX_RECORDS = 100;
/** New addresses that are visited in one refresh. */
const MAX_VISITS = 64;
const VISITS_AT_ONCE = 16;

interface Known {
  node: DropNode;
  /** Of the newest record; a replayed older one changes nothing. */
  addedAt: number;
  since: number;
  checkedAt: number;
  /** Null for private addresses, which stand in test networks only. */
  block: string | null;
}

/** By address: each is asked once for all nodes that name it, so that nobody turns homeservers against a web site. */
type Visits = Map<string, ReturnType<NodeApi['health']> | undefined>;

interface NodeSetNeeds {
  api: Pick<NodeApi, 'health' | 'listed' | 'heardAt'>;
  lookup: HostLookup;
  /** Grows with the seeds of the maintainer's list. */
  seeds: string[];
  bridges: Map<string, DropNode>;
  cache: CacheFile;
  now: () => number;
}

export function createNodeSet({ api, lookup, seeds, bridges, cache, now }: NodeSetNeeds) {
  const known = new Map<string, Known>();
  let refreshedAt = 0;
  let running: Promise<number> | undefined;
  let nodes: readonly DropNode[] = [];
  const isBridge = ({ bridge }: DropNode): boolean => bridge === true;
  const anyKnown = Promise.withResolvers<void>();

  const remember = (node: DropNode, more: Partial<Known> = {}) =>
    known.set(node.relayId, { node, addedAt: 0, since: now(), checkedAt: 0, block: null, ...more });
  const isSeed = ({ endpoint }: DropNode): boolean => seeds.includes(endpoint);
  const isNamed = (node: DropNode): boolean => node.bridge === true || isSeed(node);

  for (const node of cache.read()) if (!node.bridge) remember(node);
  publish();

  function publish(): void {
    for (const bridge of bridges.values()) {
      if (known.get(bridge.relayId)?.node !== bridge) remember(bridge);
    }
    nodes = [...known.values()].map(({ node }) => node);
    if (!nodes.every(isBridge)) anyKnown.resolve();
  }

  async function blockOf(endpoint: string): Promise<string | null> {
    const host = new URL(endpoint).hostname.replace(/^\[|\]$/g, '');
    const [first] = await lookup(host);
    if (!first) throw new Error('no address');
    return isPublicAddress(first.address) ? addressBlock(first.address) : null;
  }

  /** Nothing to learn from a record that says what is known: nodes sign a new one every half minute. */
  function isNews(record: NodeRecord, node: DropNode): boolean {
    const held = known.get(record.relayId);
    if (!held) return known.size < MAX_NODES;
    if (held.node.bridge || record.addedAt < held.addedAt) return false;
    return held.node.endpoint !== node.endpoint || held.node.group !== node.group;
  }

  function newsIn(item: unknown): { node: DropNode; addedAt: number } | null {
    if (!isFields(item) || !Array.isArray(item.endpoints) || typeof item.relayId !== 'string') return null;
    const endpoint = webEndpoint(item.endpoints[0]);
    if (!endpoint) return null;
    const record = item as unknown as NodeRecord;
    const node = { relayId: item.relayId, endpoint, group: groupOfNode(record) };
    // The signature last: most records say what is known already.
    const isUsable = isNews(record, node) && verifyRecord(item) && !isFromFuture(record, now());
    return isUsable ? { node, addedAt: record.addedAt } : null;
  }

  /** Takes in a node that answers under its key, unless its address has brought enough of them. */
  async function visit(node: DropNode, addedAt: number, visits: Visits): Promise<void> {
    const answer = visits.get(node.endpoint) ?? api.health(node.endpoint);
    visits.set(node.endpoint, answer);
    const { nodeId } = await answer;
    if (nodeId !== node.relayId || addedAt < (known.get(nodeId)?.addedAt ?? 0)) return;
    const block = await blockOf(node.endpoint);
    const neighbours = [...known.values()].filter(
      (other) => block !== null && other.block === block && other.node.relayId !== node.relayId,
    );
    if (neighbours.length >= MAX_AT_ADDRESS && !isNamed(node)) return;
    const since = known.get(node.relayId)?.since ?? now();
    remember(node, { addedAt, since, checkedAt: now(), block });
    publish();
  }

  async function learnFrom(source: string, visits: Visits): Promise<void> {
    const listed = await api.listed(source, 'registry');
    const news = listed.slice(0, MAX_RECORDS).flatMap((item) => newsIn(item) ?? []);
    const found = news.filter(
      ({ node: { endpoint } }) =>
        visits.has(endpoint) || (visits.size < MAX_VISITS && visits.set(endpoint, undefined)),
    );
    await tryEach(found, VISITS_AT_ONCE, ({ node, addedAt }) => visit(node, addedAt, visits));
  }

  async function visitSeeds(): Promise<void> {
    const found = new Set(nodes.map(({ endpoint }) => endpoint));
    const missing = seeds.filter((seed) => !found.has(seed));
    await tryEach(missing, VISITS_AT_ONCE, async (endpoint) => {
      const { nodeId } = await api.health(endpoint);
      if (!isHex64(nodeId)) return;
      const held = known.get(nodeId);
      // The record of the node itself may name its group.
      const group = held?.node.group ?? groupOf(endpoint);
      if (held?.node.bridge) return;
      remember({ relayId: nodeId, endpoint, group }, { checkedAt: now() });
      publish();
    }).catch(() => {
      // Those that did not answer are asked again.
    });
  }

  /** Another node may have moved to the address since. */
  async function checkAgain(): Promise<void> {
    const due = [...known.values()].filter(
      ({ node, checkedAt }) => !isNamed(node) && now() - checkedAt > HOUR_MS,
    );
    await tryEach(due.slice(0, MAX_VISITS), VISITS_AT_ONCE, async (held) => {
      held.checkedAt = now();
      const { nodeId } = await api.health(held.node.endpoint);
      if (nodeId === held.node.relayId) held.block ??= await blockOf(held.node.endpoint);
      else known.delete(held.node.relayId);
    }).catch(() => {
      // Silence alone counts only after a day.
    });
  }

  function dropSilent(): void {
    for (const [relayId, { node, since }] of known) {
      const heardAt = Math.max(since, api.heardAt(node.endpoint));
      if (!isNamed(node) && now() - heardAt > DAY_MS) known.delete(relayId);
    }
  }

  async function refreshNow(): Promise<number> {
    const others = atRandom(nodes.map(({ endpoint }) => endpoint)).slice(0, MAX_SOURCES);
    const sources = [...new Set([...seeds, ...others])];
    const visits: Visits = new Map();
    // Told of, but not there, or a source that is silent: neither keeps the others.
    await Promise.allSettled([visitSeeds(), ...sources.map((source) => learnFrom(source, visits))]);
    await checkAgain();
    dropSilent();
    publish();
    cache.write(nodes);
    return nodes.length;
  }

  /** Joins a refresh that runs; never fails. Gives the number of nodes. */
  function refresh(): Promise<number> {
    running ??= refreshNow().finally(() => {
      refreshedAt = now();
      running = undefined;
    });
    return running;
  }

  return {
    /** Live. */
    get nodes(): readonly DropNode[] {
      return nodes;
    },
    seeds: seeds as readonly string[],
    isSeed,
    /** Addresses that the operator or the maintainer has named. */
    addSeeds(more: readonly string[]) {
      const bare = more.map((seed) => seed.replace(/\/$/, ''));
      seeds.push(...new Set(bare.filter((seed) => seed && !seeds.includes(seed))));
    },
    refresh,
    /** The nodes as they are known; waits for a refresh only when there are none, or none yet but bridges. */
    async current(): Promise<readonly DropNode[]> {
      const age = Math.abs(now() - refreshedAt);
      // Most homeservers look into no bridge, and whoever needs one has a slow way to the other nodes.
      if (nodes.length === 0 || (refreshedAt === 0 && nodes.every(isBridge))) {
        const found = running || age > EMPTY_MS ? refresh() : Promise.resolve(0);
        // A silent node holds up nothing: those that answer soon after the first will do.
        await Promise.race([found, anyKnown.promise.then(() => within(OTHERS_MS, found))]);
      } else if (age > MINUTE_MS) void refresh();
      return nodes;
    },
  };
}

export type NodeSet = ReturnType<typeof createNodeSet>;
