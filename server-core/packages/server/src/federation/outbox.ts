/** Trying again what could not be handed to another homeserver, and telling senders what became of it. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { Delivery } from '../delivery/index.ts';
import { retentionSeconds } from '../retention.ts';
import type { MediaItem, OutboxItem, PostItem } from '../store/index.ts';
import { within } from '../within.ts';
import { type Attempt, POST_TIMEOUT_MS, SEND, signerOf } from './attempt.ts';
import type { PeerAddress } from './peer-address.ts';
import type { Federation } from './types.ts';
import type { WaitingList } from './waiting-list.ts';

/** A pass does not wait longer for slow servers; their items go on by themselves. */
const PASS_MS = 20_000;
const SILENT_TIMEOUT_MS = 5000;
/** So many items are only counted, or so many senders told, before other work gets its turn. */
const SLICE = 100;

interface OutboxNeeds {
  cfg: Pick<Config, 'domain' | 'federationRetention'>;
  list: WaitingList;
  peers: Pick<PeerAddress, 'isUp'>;
  attempt: Attempt;
  dlvNotify: Delivery['dlvNotify'];
  staleMs: number;
  /** Takes the copies of media, which may run for hours. */
  retryPushes: (items: readonly MediaItem[]) => void;
  log: (line: string) => void;
  now: () => number;
}

export function createOutbox(needs: OutboxNeeds): Pick<Federation, 'drainOutbox'> {
  const { cfg, list, peers, attempt, dlvNotify, staleMs, retryPushes, log, now } = needs;
  const walking = new Set<string>();
  const report = (error: unknown): void =>
    log(`[federation ${cfg.domain}] ⚠ очередь исходящих: ${errorMessage(error)}`);

  /** "silent" when no answer came at all. */
  async function retryPost(
    { domain, path, body }: PostItem,
    timeoutMs: number,
  ): Promise<'done' | 'failed' | 'silent'> {
    const signed = attempt.sign(domain, path, body, signerOf(body));
    const outcome = await attempt.attempt(domain, path, signed, timeoutMs);
    if (outcome.kind === 'failed') return outcome.answer ? 'failed' : 'silent';
    if (outcome.kind === 'gone' && path === SEND) dlvNotify(body as Envelope, 'gone', outcome.gone);
    return 'done';
  }

  async function retry(item: PostItem, timeoutMs: number): Promise<'done' | 'failed' | 'silent'> {
    try {
      return await retryPost(item, timeoutMs);
    } catch (error) {
      report(error);
      return 'failed';
    }
  }

  function countFailure(item: PostItem): void {
    item.attempts++;
    if (item.path !== SEND || item.staleSent || now() - item.at <= staleMs) return;
    item.staleSent = true;
    dlvNotify(item.body as Envelope, 'stale');
  }

  /** One server's items in their order. Once it is silent the rest only count as tried, however many they are. */
  async function walk(domain: string, items: readonly PostItem[]): Promise<void> {
    const isUp = () => peers.isUp(domain).catch(() => false);
    let up = await isUp();
    for (const [index, item] of items.entries()) {
      // A server that hides everything but these routes looks silent, so one item is tried in any case.
      const skipped = !up && index > 0;
      // Meanwhile it may have expired, been overtaken, or gone with its sender's account.
      if (!skipped && !list.has(item)) continue;
      const result = skipped ? 'silent' : await retry(item, up ? POST_TIMEOUT_MS : SILENT_TIMEOUT_MS);
      if (result === 'done') list.remove([item.id], report);
      else countFailure(item);
      if (!skipped) up = result !== 'silent' || (up && (await isUp()));
      else if (index % SLICE === 0) await nextTurn();
    }
  }

  async function walkAlone(domain: string, items: readonly PostItem[]): Promise<void> {
    walking.add(domain);
    try {
      await walk(domain, items);
      await list.saved();
    } catch (error) {
      report(error);
    } finally {
      walking.delete(domain);
    }
  }

  async function dropExpired(): Promise<void> {
    const keepMs = retentionSeconds(cfg.federationRetention) * 1000;
    if (!Number.isFinite(keepMs)) return;
    const dropped: OutboxItem[] = [];
    list.prune(now() - keepMs, (item) => dropped.push(item));
    if (dropped.length === 0) return;
    log(
      `[federation ${cfg.domain}] отброшено недоставленных (сервер получателя не появился за ${cfg.federationRetention}): ${dropped.length}`,
    );
    for (const [index, item] of dropped.entries()) {
      if (item.kind !== 'media' && item.path === SEND) dlvNotify(item.body as Envelope, 'expired');
      if (index % SLICE === SLICE - 1) await nextTurn();
    }
  }

  return {
    async drainOutbox() {
      const due = list.due();
      retryPushes(due.filter((item) => item.kind === 'media'));
      const posts = due.filter((item) => item.kind !== 'media');
      const byDomain = Map.groupBy(posts, ({ domain }) => domain);
      const idle = [...byDomain].filter(([domain]) => !walking.has(domain));
      const walks = Promise.all(idle.map(([domain, items]) => walkAlone(domain, items)));
      await within(PASS_MS, walks);
      await dropExpired();
    },
  };
}
