/**
 * Remembers the latest change of each setting that the user's devices share. An older one that comes late, or that waited in
 * the outbox, does not undo it.
 */
import { type Fields, nonEmpty, numberOr } from '@tarvesk/wire';
import { setNewest } from '../../util/newest.ts';
import type { UnsentRequest } from '../net/outbox.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';

/**
 * What becomes of an older change that comes late:
 * - latest: it is dropped.
 * - joined: the host joins it with the newer one.
 * - now: it is dropped after half a minute, since it was of use only at its moment.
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
  'sync-read': 'joined',
  'archive-req': 'now',
  'app-lock': 'now',
};

const REMEMBERED = 2000;
/** How far in the future a change may be dated. The clocks of two honest devices may both be off. */
const AHEAD_MS = 2 * CLOCKS_MS;

const sortOf = ({ t }: Fields) => SETTINGS[String(t)];

/** Names the thing that a change concerns, such as the avatar of one contact. */
const nameOf = ({ t, roomId, peer, scope, msgId }: Fields): string =>
  `${t}|${nonEmpty(roomId) ?? nonEmpty(peer) ?? nonEmpty(scope) ?? nonEmpty(msgId) ?? ''}`;

/**
 * When a setting was last changed, and by which device. If two devices change it at the same time, the name of the
 * device decides which change counts.
 */
export interface LatestChange {
  readonly at: number;
  readonly by: string;
}

const NEVER: LatestChange = { at: 0, by: '' };

export interface SharedChanges {
  /** Whether a change is about a lasting setting, and not a signal for the moment. */
  concerns(change: Fields): boolean;
  /** Dates a change of this device, later than all other changes of the setting that it knows. */
  stamp<Change extends Fields>(change: Change): Change & { at: number };
  /** Notes a change of another device. False when a later one has already replaced it. */
  take(change: Fields, fromDevice: string): boolean;
  /** How the outbox marks a change that failed. Null: it is no setting, or a later change has replaced it. */
  waiting(change: Fields): Pick<UnsentRequest, 'about' | 'setting'> | null;
  /**
   * When a note in the Favourites was last moved to another folder. For a move by another device it is 1 ms earlier, so
   * that this device's record never wins over that of the device which has moved the note.
   */
  movedAt(msgId: string): number;
}

export function sharedChanges(c: Client): { changes: SharedChanges } {
  /** A change that is dated in the future doesn't count: it would block all others until then. */
  function latestOf(name: string): LatestChange {
    const latest = c.latestChanges.get(name);
    return latest && latest.at <= c.nowMs() + AHEAD_MS ? latest : NEVER;
  }

  const note = (name: string, latest: LatestChange): void =>
    setNewest(c.latestChanges, name, latest, REMEMBERED);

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
        c.net.outbox.forget(name);
        return { ...change, at };
      },

      take(change, by) {
        const sort = sortOf(change);
        if (!sort) return true;
        const name = nameOf(change);
        // Older versions of the client date few of their changes. One without a date counts as the newest.
        const at = numberOr(change.at, Number.POSITIVE_INFINITY);
        const latest = latestOf(name);
        const isOlder = at < latest.at || (at === latest.at && by < latest.by);
        if (sort === 'latest' && isOlder) return false;
        // A change that the host joins with others stays in the outbox, since the other devices still lack it.
        if (sort !== 'joined') c.net.outbox.forget(name);
        if (sort === 'latest' && Number.isFinite(at))
          note(name, { at: at > c.nowMs() + AHEAD_MS ? c.nowMs() : at, by });
        return true;
      },

      waiting(change) {
        const [sort, about] = [sortOf(change), nameOf(change)];
        if (!sort || (sort === 'latest' && numberOr(change.at, 0) < latestOf(about).at)) return null;
        return { about, setting: sort === 'now' ? 'now' : 'lasting' };
      },

      movedAt(msgId) {
        const { at, by } = latestOf(nameOf({ t: 'fav-move', msgId }));
        return by === (c.deviceId ?? '') ? at : Math.max(at - 1, 0);
      },
    },
  };
}
