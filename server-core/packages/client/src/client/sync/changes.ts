/**
 * Knows the latest change of each setting that own devices share. No older change may undo it, also not one that waits in the
 * outbox.
 */
import { type Fields, nonEmpty, numberOr } from '@tarvesk/wire';
import { setNewest } from '../../util/newest.ts';
import type { UnsentRequest } from '../net/outbox.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';

/**
 * - latest: a newer one replaces an older one, whenever they come.
 * - joined: the host joins them, so that any may come late.
 * - now: of use only at its moment.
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
/** How far ahead an honest change may be dated: the clocks of two devices may both be off. */
const AHEAD_MS = 2 * CLOCKS_MS;

const sortOf = ({ t }: Fields) => SETTINGS[String(t)];

/** The thing that a change concerns. */
const nameOf = ({ t, roomId, peer, scope, msgId }: Fields): string =>
  `${t}|${nonEmpty(roomId) ?? nonEmpty(peer) ?? nonEmpty(scope) ?? nonEmpty(msgId) ?? ''}`;

/** Two devices may change a setting at the same time: then all take the change by the same device. */
export interface LatestChange {
  readonly at: number;
  readonly by: string;
}

const NEVER: LatestChange = { at: 0, by: '' };

export interface SharedChanges {
  /** Whether the change is one of a setting that lasts. */
  concerns(change: Fields): boolean;
  /** Dates the change, later than all that this device knows. */
  stamp<Change extends Fields>(change: Change): Change & { at: number };
  /** False for a change of another device that a later one has replaced. */
  take(change: Fields, fromDevice: string): boolean;
  /** How the change is marked in the outbox after a lost request. Null: it is no setting, or was replaced meanwhile. */
  waiting(change: Fields): Pick<UnsentRequest, 'about' | 'setting'> | null;
  /**
   * When the note was moved. For a move by another device a little earlier, since that device's own word on the place counts
   * more.
   */
  movedAt(msgId: string): number;
}

export function sharedChanges(c: Client): { changes: SharedChanges } {
  /** A change that is dated in the future doesn't count, or it would block all others until then. */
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
        // Older versions date only few changes: those count as the newest.
        const at = numberOr(change.at, Number.POSITIVE_INFINITY);
        const latest = latestOf(name);
        const isOlder = at < latest.at || (at === latest.at && by < latest.by);
        if (sort === 'latest' && isOlder) return false;
        // The host joins this change with the one in the outbox, which other devices still lack.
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
