/**
 * Learns the keys of other homeservers from their records on dead-drop nodes. Anybody can sign a record for any domain,
 * so a key that the domain itself has shown counts for more.
 */
import { BoundedMap, DAY_MS, errorMessage, HOUR_MS, joined, tryEach, within } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import {
  curEpoch,
  directoryMailbox,
  isFromFuture,
  makeServerRecord,
  msgIdOf,
  type ServerKeys,
  verifyServerRecord,
} from '@tarvesk/network';
import { parseJson } from '@tarvesk/wire';
import type { NodeApi } from './node-api.ts';
import type { DropNode, NodeSet } from './nodes.ts';
import type { Spreading } from './spread.ts';

export interface PublicKeys {
  ed: string;
  x: string;
}

/**
 * How long a homeserver's record stays on the nodes: two days and an hour, since others read its mailboxes of today and
 * yesterday.
 */
const OVERLAY_MS = 2 * DAY_MS + HOUR_MS;
const MAX_DOMAINS = 20_000;
/** How many different keys are noted for one domain. There may be several, since anybody can write a record for it. */
const MAX_CLAIMS = 4;
const MAX_RECORD_BYTES = 16 * 1024;
const MAX_RECORDS = 1000;
const NODES_AT_ONCE = 16;
/** How long packets that have arrived wait for the first records of homeservers. */
const FIRST_LOOK_MS = 20_000;
/** How long after the start packets wait for homeservers' records. Then they are handled without them. */
const NO_LOOK_MS = 60_000;
/** How long the saved key of another homeserver counts. Packets that it has signed may still be on their way. */
const KEPT_MS = 30 * DAY_MS;

interface Claim extends PublicKeys {
  addedAt: number;
}

export interface DirectoryNeeds {
  api: Pick<NodeApi, 'announce' | 'listed' | 'poll' | 'get'>;
  set: Pick<NodeSet, 'current' | 'nodes'>;
  spreading: Pick<Spreading, 'spread'>;
  identity: ServerKeys;
  domain: string;
  ownEndpoints: readonly string[];
  /** The signing key that a homeserver has shown when it was asked directly. Null for one that never showed any. */
  knownKey: (domain: string) => string | null;
  /** Storage for the keys that `keep` saves over restarts. */
  kept: { read(domain: string): string | null; write(domain: string, text: string): void };
  now: () => number;
  log: (line: string) => void;
}

export function createDirectory(needs: DirectoryNeeds) {
  const { api, set, spreading, identity, domain: ownDomain, ownEndpoints, knownKey, kept, now, log } = needs;
  const claims = new BoundedMap<string, readonly Claim[]>({ max: MAX_DOMAINS, now });
  const told = new BoundedMap<string, true>({ max: MAX_DOMAINS, ttlMs: HOUR_MS, now });
  const fetched = new BoundedMap<string, true>({ max: MAX_DOMAINS, ttlMs: OVERLAY_MS, now });
  const met = new BoundedMap<string, true>({ max: MAX_DOMAINS, now });
  const started = performance.now();
  let hasLooked = false;
  let publishedOn = 0;

  function claimsOf(domain: string): readonly Claim[] {
    const held = claims.get(domain);
    if (held) return held;
    const [ed = '', x = '', at] = kept.read(domain)?.split(' ') ?? [];
    const addedAt = Number(at);
    return ed && Math.abs(now() - addedAt) < KEPT_MS ? [{ ed, x, addedAt }] : [];
  }

  /**
   * Saves the key of a homeserver with which requests were exchanged. After a restart this key counts, whatever records
   * on nodes say.
   */
  function keep(domain: string): void {
    const [claim, ...others] = claimsOf(domain);
    if (!claim || others.length > 0) return;
    const [ed, x, at] = kept.read(domain)?.split(' ') ?? [];
    const isFresh = ed === claim.ed && x === claim.x && claim.addedAt - Number(at) < DAY_MS;
    if (!isFresh) kept.write(domain, `${claim.ed} ${claim.x} ${claim.addedAt}`);
  }

  function learn(record: unknown): boolean {
    if (!verifyServerRecord(record) || isFromFuture(record, now())) return false;
    const { keys, addedAt } = record;
    const domain = record.domain.toLowerCase();
    if (domain === ownDomain || !/^[a-z0-9.:-]{1,260}$/.test(domain)) return false;
    if (!isHex64(keys.ed) || !isHex64(keys.x)) return false;
    const known = knownKey(domain);
    if (known && known !== keys.ed) return false;
    const held = claimsOf(domain);
    const same = held.find(({ ed }) => ed === keys.ed);
    if (same && same.addedAt > addedAt) return false;
    const others = known ? [] : held.filter((claim) => claim !== same);
    if (others.length >= MAX_CLAIMS) return false;
    claims.set(domain, [...others, { ed: keys.ed, x: keys.x, addedAt }]);
    return true;
  }

  /** Puts this homeserver's record on nodes. Its bytes stay the same all day, so that nodes keep a single packet. */
  async function publish(epoch: number): Promise<void> {
    const record = makeServerRecord(identity, ownDomain, ownEndpoints, epoch * DAY_MS);
    const blob = new TextEncoder().encode(JSON.stringify(record));
    const letter = { blob, mailbox: directoryMailbox(epoch), epoch, expiry: now() + OVERLAY_MS };
    const { replicas } = await spreading.spread(letter);
    if (replicas > 0) publishedOn = epoch;
  }

  async function readRecord(endpoint: string, msgId: string): Promise<void> {
    const blob = await api.get(endpoint, msgId);
    if (msgIdOf(blob) !== msgId) return;
    fetched.set(msgId, true);
    learn(parseJson(new TextDecoder().decode(blob)));
  }

  async function exchange({ endpoint }: DropNode, epoch: number): Promise<void> {
    met.set(endpoint, true);
    for (const record of (await api.listed(endpoint, 'directory')).slice(0, MAX_RECORDS)) learn(record);
    if (!told.has(endpoint)) {
      told.set(endpoint, true);
      await api.announce(endpoint, makeServerRecord(identity, ownDomain, ownEndpoints, now()));
    }
    for (const day of [epoch, epoch - 1]) {
      const listed = await api.poll(endpoint, directoryMailbox(day));
      const unread = listed.filter(({ msgId, size }) => size <= MAX_RECORD_BYTES && !fetched.has(msgId));
      for (const { msgId } of unread.slice(0, MAX_RECORDS)) await readRecord(endpoint, msgId);
    }
  }

  const isNew = ({ endpoint }: DropNode): boolean => !met.has(endpoint);

  async function tell(nodes: readonly DropNode[]): Promise<void> {
    const epoch = curEpoch(now());
    if (publishedOn === epoch && !nodes.some(isNew)) return;
    await publish(epoch).catch((error) => log(`[deaddrop-fed] каталог: ${errorMessage(error)}`));
  }

  async function read(nodes: readonly DropNode[]): Promise<void> {
    const epoch = curEpoch(now());
    await tryEach(nodes, NODES_AT_ONCE, async (node) => {
      await exchange(node, epoch);
      hasLooked = true;
    }).catch(() => {
      // The node did not answer. Another node, or the next round, brings its records.
    });
  }

  const readAll = joined(async () => read(await set.current()));

  return {
    learn,
    keep,
    /**
     * Waits until the nodes' records of homeservers were read. False if no node has shown any, but a minute after the
     * start always true.
     */
    async looked(): Promise<boolean> {
      if (!hasLooked) await within(FIRST_LOOK_MS, readAll());
      return hasLooked || performance.now() - started > NO_LOOK_MS;
    },
    /**
     * The keys of a domain by the nodes' records. With `known`, the record with this signing key counts; without it,
     * all records have to name the same keys.
     */
    keysOf(domain: string, known?: string | null): PublicKeys | null {
      const held = claimsOf(domain);
      const claim = known ? held.find(({ ed }) => ed === known) : held.length === 1 ? held[0] : undefined;
      return claim ? { ed: claim.ed, x: claim.x } : null;
    },
    /**
     * Announces this homeserver to all nodes, and reads the records of others there. Joins a round that is running.
     * Never throws.
     */
    sync: joined(async () => {
      const nodes = await set.current();
      if (nodes.length > 0) await tell(nodes);
      await readAll();
    }),
    /** Announces this homeserver to new nodes, and reads the records of others there. */
    async greet() {
      const nodes = set.nodes.filter(isNew);
      if (nodes.length === 0) return;
      await tell(nodes);
      await read(nodes);
    },
  };
}
