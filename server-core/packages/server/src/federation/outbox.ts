/** Tries again what could not be handed to another homeserver, and tells senders what became of it. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { BoundedMap, errorMessage, joinedByName, MINUTE_MS, type Owner, within } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import { type Envelope, LONGEST_OFF_MS } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { Delivery } from '../delivery/index.ts';
import { retentionSeconds } from '../retention.ts';
import {
  endedWaits,
  type FederationStore,
  type MediaItem,
  type Store,
  userIn,
  type WaitingUser,
} from '../store/index.ts';
import { type Attempt, POST_TIMEOUT_MS, SEND } from './attempt.ts';
import type { PeerAddress } from './peer-address.ts';
import { peerNotes } from './peer-notes.ts';
import { type RoomsNow, roomEventNow } from './room-event-now.ts';
import type { SecondRoad } from './second-road.ts';
import type { Request, WaitingList } from './waiting-list.ts';

/** How many requests to one homeserver are tried at once. */
const AT_ONCE = 8;
/** How long a pass takes at most. Requests to slow homeservers go on after it. */
const PASS_MS = 20_000;
const SILENT_TIMEOUT_MS = 5000;
/** How often a silent homeserver is tried again while somebody writes to it. */
const LOOK_AGAIN_MS = 3000;
/**
 * How often a homeserver is tried that may be gone for good. Ten minutes after it comes back it begins to delete old
 * messages, so by then it must have heard of longer auto-delete periods.
 */
const LOOK_RARELY_MS = 5 * MINUTE_MS;
/**
 * After a failed request its user's other requests rest, for this many times as long as the try has kept the processor
 * busy. Otherwise a user with thousands of hopeless requests would slow the server for days.
 */
const REST = 20;
/**
 * How many milliseconds of work a vain look at a homeserver counts for, since it takes ten connections. Users who write
 * to hundreds of silent homeservers have them looked at less often.
 */
const VAIN_LOOK_MS = 5;
/** How many expired requests are dropped before other work gets its turn. */
const SLICE = 20;

interface OutboxNeeds {
  cfg: Pick<Config, 'domain' | 'federationRetention'>;
  store: FederationStore & RoomsNow & Pick<Store, '_meta'>;
  list: Pick<WaitingList, 'walk' | 'copies' | 'tried' | 'isGrowing'>;
  peers: Pick<PeerAddress, 'isUp'>;
  road: Pick<SecondRoad, 'isBlocked' | 'blocked' | 'block' | 'unblock' | 'hold' | 'carry'>;
  attempt: Attempt;
  dlvNotify: Delivery['dlvNotify'];
  staleMs: number;
  /** Tries again to send files that wait for other homeservers. That may take hours. */
  retryPushes: (items: readonly MediaItem[]) => void;
  /** Checks whether requests on dead-drop nodes were confirmed. */
  lookAfterPlaced: () => Promise<void>;
  log: (line: string) => void;
  now: () => number;
}

/**
 * In whose turn a request is sent: its user's, and not its homeserver's, since anybody can invent homeservers. All
 * requests without a user count as one user's.
 */
const payerOf = (domain: string, user: string): Owner => (user ? [`outbox ${user}`] : ['outbox', domain]);
/** After vain looks at silent homeservers only further looks rest, and not the user's requests. */
const lookerOf = (domain: string, user: string): Owner => ['looks', ...payerOf(domain, user)];

interface Line {
  /** The user whose requests wait in this line. Empty for notices that name no user. */
  readonly user: string;
  readonly payer: Owner;
  readonly requests: Generator<Request, undefined>;
}

export function createOutbox(needs: OutboxNeeds) {
  const { cfg, store, list, peers, road, attempt, dlvNotify, staleMs, log, now } = needs;
  const walking = new Set<string>();
  /** Homeservers that this pass has yet to look at. */
  const due = new Set<string>();
  const once = joinedByName<void>();
  const lookedAt = peerNotes(LOOK_AGAIN_MS, now);
  /** Until when users rest. A rest follows a failed request, or a vain look at a homeserver. */
  const rests = new BoundedMap<string, number>({ max: 10_000 });
  const restOf = (owner: Owner): number => rests.get(owner.join(' ')) ?? 0;
  const rest = (owner: Owner, ms: number): void =>
    void rests.set(owner.join(' '), Math.max(performance.now(), restOf(owner)) + REST * ms);
  /** Whether the user's rest is over, or will be within this pass. */
  const isAwake = (owner: Owner): boolean => restOf(owner) < performance.now() + PASS_MS;
  /**
   * Requests from before this time have expired. They have waited for the period that the operator has set, and at
   * least for `leastMs`.
   */
  const keptSince = (leastMs = 0): number =>
    endedWaits(store, now(), Math.max(retentionSeconds(cfg.federationRetention) * 1000, leastMs));
  const report = (error: unknown): void =>
    log(`[federation ${cfg.domain}] ⚠ очередь исходящих: ${errorMessage(error)}`);

  /** Tries a request once. "silent" when no answer came at all. */
  async function retryPost(
    { domain, path, body }: Request,
    timeoutMs: number,
  ): Promise<'done' | 'failed' | 'silent'> {
    const current = roomEventNow(store, { path, body });
    if (!current) return 'done';
    const signed = attempt.signAgain({ domain, path, body }, current);
    const outcome = await attempt.attempt(domain, path, signed, timeoutMs);
    if (outcome.kind === 'failed' || outcome.kind === 'silent') return outcome.kind;
    if (outcome.kind === 'gone' && path === SEND) dlvNotify(body as Envelope, 'gone', outcome.gone);
    return 'done';
  }

  /** Tries the next request of a user's line. Null at the end of the line. */
  async function retryNext({ payer, requests }: Line, timeoutMs = POST_TIMEOUT_MS) {
    await turnOf(payer);
    // The try is measured in processor time. The clock would also count the time in which the computer sleeps, or is
    // busy with others.
    const before = process.cpuUsage();
    const { value: item } = requests.next();
    if (!item) return null;
    const trying = retryPost(item, timeoutMs);
    const { user, system } = process.cpuUsage(before);
    const result = await trying.catch((error) => {
      report(error);
      return 'failed' as const;
    });
    list.tried(item, result === 'done');
    if (result !== 'done') rest(payer, (user + system) / 1000);
    return result;
  }

  /** The lines of requests that wait for a homeserver, without those of users who rest now. */
  const linesFor = (domain: string, end: number): Line[] =>
    store
      .outboxLines(domain)
      .map((line) => {
        const user = userIn(line);
        return { user, payer: payerOf(domain, user), requests: list.walk(domain, end, line) };
      })
      .filter(({ payer }) => isAwake(payer));

  /**
   * Tells senders that their messages have waited for long. Many homeservers may fall silent at once, so users take
   * turns.
   */
  async function tellStale(domain: string, end: number, payer: Owner): Promise<void> {
    for (;;) {
      const item = store.takeStaleOutbox(domain, end, now() - staleMs);
      if (!item) return;
      dlvNotify(item.body as Envelope, 'stale');
      await turnOf(payer);
    }
  }

  async function isUp(domain: string, user: string): Promise<boolean> {
    try {
      return await peers.isUp(domain, user);
    } catch {
      return false;
    }
  }

  /**
   * Tries one request at a homeserver that seems silent. Some proxies pass only requests between homeservers on, so the
   * usual look fails there.
   */
  async function takesFirst(domain: string, end: number): Promise<boolean> {
    const [line] = linesFor(domain, end);
    const result = line && (await retryNext(line, SILENT_TIMEOUT_MS));
    return result === 'done' || result === 'failed';
  }

  /**
   * Tries the requests that wait for a homeserver. Users take turns, so that somebody's newsletter doesn't hold up the
   * others. Tells how many requests are done, and whether there was time for all. Null when the homeserver falls
   * silent.
   */
  async function walkOnce(domain: string, end: number): Promise<{ done: number; isWhole: boolean } | null> {
    const lines = linesFor(domain, end);
    const until = performance.now() + PASS_MS;
    let [done, isDown] = [0, false];
    async function work(): Promise<void> {
      while (!isDown && performance.now() < until) {
        const line = lines.shift();
        if (!line) return;
        const result = await retryNext(line);
        if (!result) continue;
        if (result === 'done') done++;
        if (result === 'silent' && !(await isUp(domain, line.user))) isDown = true;
        lines.push(line);
      }
    }
    await Promise.all(Array.from({ length: AT_ONCE }, work));
    return isDown ? null : { done, isWhole: lines.length === 0 };
  }

  /** Sends everything that waits for a homeserver that answers again. False when it falls silent during that. */
  async function walkAll(domain: string, end: number): Promise<boolean> {
    let pass = await walkOnce(domain, end);
    // While requests wait, new ones queue behind them, so that none passes another. So the passes go on until nothing
    // waits, or nothing more gets through.
    const goesOn = ({ done, isWhole }: { done: number; isWhole: boolean }): boolean =>
      done > 0 ? !isWhole || road.isBlocked(domain) : road.isBlocked(domain) && list.isGrowing(domain);
    while (pass && goesOn(pass)) {
      await nextTurn();
      pass = await walkOnce(domain, Number.MAX_SAFE_INTEGER);
    }
    if (pass) road.unblock(domain);
    return pass !== null;
  }

  async function walk(domain: string, end: number, user: string): Promise<void> {
    let up = (await isUp(domain, user)) || (await takesFirst(domain, end));
    if (up) {
      const release = road.hold(domain);
      up = await walkAll(domain, end).finally(release);
    }
    if (!up) {
      rest(lookerOf(domain, user), VAIN_LOOK_MS);
      // A silent homeserver is looked for again only while something waits for it. One that is gone for good is left
      // alone once nobody writes to it.
      if (store.newestWaiting(domain) > 0) road.block(domain);
      await road.carry(domain);
    }
    await tellStale(domain, end, payerOf(domain, user));
  }

  async function walkAlone(domain: string, end: number, user: string): Promise<void> {
    walking.add(domain);
    try {
      await walk(domain, end, user);
    } catch (error) {
      report(error);
    } finally {
      walking.delete(domain);
    }
  }

  /** Looks at a homeserver once for all users whose requests wait for it, in the turn of the first of these users. */
  const walkInTurn = ({ domain, user }: WaitingUser, end: number, isDue: (domain: string) => boolean) =>
    once(`${user} ${domain}`, async () => {
      await turnOf(payerOf(domain, user));
      if (due.delete(domain) && !walking.has(domain) && isDue(domain)) await walkAlone(domain, end, user);
    });

  async function dropExpired(): Promise<void> {
    const ends = [
      [keptSince(), false],
      // Deletions are kept longer than messages. Nobody else tells the other homeserver of them, and its users' devices
      // may be off for as long.
      [keptSince(LONGEST_OFF_MS), true],
    ] as const;
    let dropped = 0;
    for (;;) {
      const placed = ends.flatMap(([end, lasts]) => store.prunePlaced(end, SLICE, lasts));
      const undelivered = placed.filter(({ blob }) => blob !== '');
      const items = [...ends.flatMap(([end, lasts]) => store.pruneOutbox(end, SLICE, lasts)), ...undelivered];
      if (items.length + placed.length === 0) break;
      dropped += items.length;
      for (const item of items) {
        if ('path' in item && item.path === SEND) dlvNotify(item.body as Envelope, 'expired');
      }
      await nextTurn();
    }
    if (dropped === 0) return;
    log(
      `[federation ${cfg.domain}] отброшено недоставленных (сервер получателя не появился за ${cfg.federationRetention}): ${dropped}`,
    );
  }

  let roundAt = Number.NEGATIVE_INFINITY;
  function isDue(): (domain: string) => boolean {
    const isRound = now() - roundAt >= LOOK_RARELY_MS;
    if (isRound) roundAt = now();
    const since = keptSince();
    return (domain) => {
      const newest = isRound ? 0 : store.newestWaiting(domain);
      return newest === 0 || newest >= since;
    };
  }

  return {
    /**
     * Looks whether a silent homeserver is back, and sends what waits for it. May be called for every message to that
     * homeserver.
     */
    async lookAgain(domain: string, user: string) {
      if (walking.has(domain) || lookedAt.has(domain)) return;
      lookedAt.set(domain, true);
      if ((await isUp(domain, user)) && !walking.has(domain))
        await walkAlone(domain, Number.MAX_SAFE_INTEGER, user);
    },
    async drainOutbox() {
      try {
        needs.retryPushes(list.copies());
        const end = store.outboxEnd();
        const waiting = store.waitingUsers();
        const others = new Set(road.blocked()).difference(new Set(waiting.map(({ domain }) => domain)));
        for (const domain of others) waiting.push({ domain, user: '' });
        const awake = waiting.filter(({ domain, user }) => isAwake(lookerOf(domain, user)));
        for (const { domain } of awake) due.add(domain);
        const isWanted = isDue();
        const walks = Promise.all(awake.map((one) => walkInTurn(one, end, isWanted)));
        await within(PASS_MS, Promise.all([walks, needs.lookAfterPlaced()]));
        await dropExpired();
      } catch (error) {
        report(error);
      }
    },
  };
}

export type Outbox = ReturnType<typeof createOutbox>;
