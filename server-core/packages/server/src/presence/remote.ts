/** Whether users of other servers are online, as their servers tell it. */
import { BoundedMap } from '@tarvesk/basics';
import { isSuccess } from '@tarvesk/platform';
import { FEDERATION } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';
import type { Rules } from '../rules.ts';

const REMOTE_PRES_TTL = 60_000;
const SCHED_ONLINE_POLL_MS = 60_000;
const REQUEST_MS = 2000;
/** A scheduled send can wait longer than a reader of a room's online count. */
const PEER_REQUEST_MS = 10_000;
const BATCH = 500;
const SINGLE_QUESTIONS = 30;
const MAX_REMEMBERED_USERS = 200_000;

const PATH = `${FEDERATION}presence`;

interface KnownPresence {
  online: boolean;
  at: number;
}

export interface RemotePresenceOptions {
  rules: Pick<Rules, 'domainOf'>;
  federation: Pick<Federation, 'federationAsk' | 'askHome'>;
  now: () => number;
}

export function createRemotePresence({ rules, federation, now }: RemotePresenceOptions) {
  const _remotePres = new BoundedMap<string, KnownPresence>({ max: MAX_REMEMBERED_USERS });
  const schedPresenceCache = new BoundedMap<string, boolean>({
    max: MAX_REMEMBERED_USERS,
    ttlMs: SCHED_ONLINE_POLL_MS,
    now,
  });

  const remember = (userId: string, online: boolean) => _remotePres.set(userId, { online, at: now() });

  /** Null when the server gave no answer. */
  async function ask(
    userId: string,
    timeoutMs: number,
  ): Promise<{ online: boolean; hidden: boolean } | null> {
    const reply = await federation.askHome(userId, 'presence', { timeoutMs });
    if (!reply || !isSuccess(reply.status)) return null;
    return { online: reply.data.online === true, hidden: reply.data.hidden === true };
  }

  async function askEach(userIds: readonly string[]): Promise<void> {
    const questions = userIds.map(async (userId) => {
      const answer = await ask(userId, REQUEST_MS);
      if (answer) remember(userId, answer.online);
    });
    await Promise.all(questions);
  }

  async function askServer(domain: string, userIds: readonly string[]): Promise<void> {
    const asked = userIds.slice(0, BATCH);
    const reply = await federation.federationAsk(domain, `${PATH}-batch`, { userIds: asked }, REQUEST_MS);
    if (!reply) return;
    if (!isSuccess(reply.status)) {
      // The server knows only the single question.
      await askEach(asked.slice(0, SINGLE_QUESTIONS));
      return;
    }
    const presence = member(reply.data, 'presence');
    for (const userId of asked) remember(userId, member(member(presence, userId), 'online') === true);
  }

  /** Fills the cache for users of other servers; never throws. */
  async function refreshRemotePresence(userIds: readonly string[]): Promise<void> {
    const staleSince = now() - REMOTE_PRES_TTL;
    const stale = userIds.filter(
      (userId) => (_remotePres.get(userId)?.at ?? Number.NEGATIVE_INFINITY) <= staleSince,
    );
    const byDomain = Map.groupBy(stale, rules.domainOf);
    await Promise.all([...byDomain].map(([domain, group]) => domain && askServer(domain, group)));
  }

  async function isOnlineNow(userId: string): Promise<boolean> {
    const known = schedPresenceCache.get(userId);
    if (known !== undefined) return known;
    const answer = await ask(userId, PEER_REQUEST_MS);
    const online = answer !== null && (answer.online || answer.hidden);
    schedPresenceCache.set(userId, online);
    return online;
  }

  return {
    refreshRemotePresence,
    /** As last heard, however long ago. */
    wasOnline: (userId: string): boolean => _remotePres.get(userId)?.online ?? false,
    isOnlineNow,
  };
}

export type RemotePresence = ReturnType<typeof createRemotePresence>;

/** An own member of a peer's answer, whatever that is. */
const member = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null && Object.hasOwn(value, name)
    ? Reflect.get(value, name)
    : undefined;
