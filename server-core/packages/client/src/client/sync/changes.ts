/** Which change of each shared setting is the latest: no older one may undo it, and it is repeated until it has arrived. */
import { BoundedMap } from '@tarvesk/basics';
import { type Fields, mayPassLater, nonEmpty, numberOr } from '@tarvesk/wire';
import { setNewest } from '../../util/newest.ts';
import { DAY_MS, pause } from '../../util/timers.ts';
import { postEnvelope } from '../net/post-envelope.ts';
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';

/**
 * - latest: a newer one replaces an older one, whenever they come.
 * - joined: the host joins them, so that any may come late.
 * - now: of use only at its moment. A chat that is marked as read hours later has new messages.
 */
const SETTINGS: Readonly<Record<string, 'latest' | 'joined' | 'now'>> = {
  alias: 'latest',
  avatar: 'latest',
  retention: 'latest',
  draft: 'latest',
  'chat-bg': 'latest',
  'fav-folders': 'latest',
  'fav-move': 'latest',
  'gk-lock': 'latest',
  archive: 'joined',
  cmseen: 'joined',
  'sync-read': 'now',
  'archive-req': 'now',
  'app-lock': 'now',
};

const FIRST_WAIT_MS = 1000;
const LONGEST_WAIT_MS = 30_000;
const MOMENT_MS = 30_000;
const REMEMBERED = 2000;
/** Further ahead no honest clock is: each device may be a minute off. */
const CLOCKS_MS = 120_000;

const sortOf = ({ t }: Fields) => SETTINGS[String(t)];

/** The thing that a change concerns. */
const nameOf = ({ t, roomId, peer, scope, msgId }: Fields): string =>
  `${t}|${nonEmpty(roomId) ?? nonEmpty(peer) ?? nonEmpty(scope) ?? nonEmpty(msgId) ?? ''}`;

/** Two devices that follow the same change may come to the same time: then all take that of the same device. */
export interface LatestChange {
  readonly at: number;
  readonly by: string;
}

const NEVER: LatestChange = { at: 0, by: '' };

export interface SharedChanges {
  /** Whether this is a setting: it counts for longer than its moment. */
  concerns(change: Fields): boolean;
  /** The change with its time, by which it is later than all that this device knows. */
  stamp<Change extends Fields>(change: Change): Change & { at: number };
  /** False for a change of another device that a later one has replaced. */
  take(change: Fields, fromDevice: string): boolean;
  /** Without waiting for it. A newer change of the same thing, here or from elsewhere, ends it. */
  repeat(change: Fields, envelope: Envelope): void;
  /** When the note was put into its folder, or taken out of it; 0 when nobody knows. */
  movedAt(msgId: string): number;
}

export function sharedChanges(c: Client): { changes: SharedChanges } {
  /** The last change of each thing that was made here, until another device changes it. */
  const own = new BoundedMap<string, Fields>({ max: REMEMBERED });

  /** A stamp from the future would block all changes until then. */
  function latestOf(name: string): LatestChange {
    const latest = c.latestChanges.get(name);
    return latest && latest.at <= c.nowMs() + CLOCKS_MS ? latest : NEVER;
  }

  const note = (name: string, latest: LatestChange): void =>
    setNewest(c.latestChanges, name, latest, REMEMBERED);

  async function repeat(change: Fields, envelope: Envelope, forMs: number): Promise<void> {
    const name = nameOf(change);
    for (let wait = FIRST_WAIT_MS, waited = 0; waited < forMs; wait = Math.min(2 * wait, LONGEST_WAIT_MS)) {
      await pause(wait);
      waited += wait;
      if (own.get(name) !== change) return;
      // What comes with the backlog may be newer.
      if (c.link.isStopped || c.delivery.isCaughtUp === false) continue;
      const isDone = await postEnvelope(c, envelope).then(
        () => true,
        (error) => !mayPassLater(error),
      );
      if (isDone) return;
    }
  }

  return {
    changes: {
      concerns: (change) => ['latest', 'joined'].includes(sortOf(change) ?? ''),

      stamp(change) {
        const sort = sortOf(change);
        const name = nameOf(change);
        const at = numberOr(change.at, Math.max(c.nowMs(), latestOf(name).at + 1));
        if (!sort) return { ...change, at };
        if (sort === 'latest') {
          note(name, { at, by: c.deviceId ?? '' });
          c.delivery.track({});
        }
        const stamped = { ...change, at };
        own.set(name, stamped);
        return stamped;
      },

      take(change, by) {
        const sort = sortOf(change);
        if (!sort) return true;
        const name = nameOf(change);
        // Older versions give most of their changes no time.
        const at = numberOr(change.at, Number.POSITIVE_INFINITY);
        const latest = latestOf(name);
        const isOlder = at < latest.at || (at === latest.at && by < latest.by);
        if (sort === 'latest' && isOlder) return false;
        own.delete(name);
        if (sort === 'latest' && Number.isFinite(at))
          note(name, { at: at > c.nowMs() + CLOCKS_MS ? c.nowMs() : at, by });
        return true;
      },

      repeat(change, envelope) {
        const sort = sortOf(change);
        if (sort) void repeat(change, envelope, sort === 'now' ? MOMENT_MS : DAY_MS);
      },

      movedAt: (msgId) => latestOf(nameOf({ t: 'fav-move', msgId })).at,
    },
  };
}
