/** The pass that removes what has outlived its time: in chats, rooms and files where users chose a period, and records that nobody needs. */
import { errorMessage } from '@tarvesk/platform';
import { runPaced } from '../pace.ts';
import { keepSet } from '../rooms/index.ts';
import type { Services } from '../services.ts';
import type { Store } from '../store/index.ts';
import type { Periods } from './periods.ts';
import type { RoomJournals } from './room-journals.ts';

/** Sends that never went out although their time has passed. */
const FORGOTTEN_SENDS_MS = 400 * 86_400_000;

interface PruneCounts {
  history: number;
  /** The administrator's maximum alone deletes no file. */
  media: 0;
  groupMedia: number;
  dmMedia: number;
  /** Posts in the journals of this server's rooms. */
  journal: number;
}

export interface PruneNeeds {
  store: Pick<
    Store,
    | 'pruneChats'
    | 'pruneRoomCopies'
    | 'timedRooms'
    | 'getRoom'
    | 'dmRetention'
    | 'logDel'
    | 'pruneQueues'
    | 'prunePurged'
    | 'pruneFedPending'
    | 'pruneScheduled'
  >;
  storage: Pick<Services['storage'], 'pruneDmMedia' | 'pruneGroupMedia'>;
  periods: Periods;
  journals: RoomJournals;
  rules: Pick<Services['rules'], 'isLocal'>;
  now: () => number;
  log: (line: string) => void;
}

export interface PruneAll {
  /** Joins a pass that is running. */
  pruneAll(): Promise<PruneCounts>;
  /** Ends a running pass at its next step, and begins no other. */
  stop(): void;
}

export function createPruneAll(needs: PruneNeeds): PruneAll {
  const { store, storage, periods, journals, rules, now, log } = needs;
  let stopped = false;
  let running: Promise<PruneCounts> | undefined;

  function roomPeriod(roomId: string) {
    const room = store.getRoom(roomId);
    const seconds = periods.secondsOf(room?.retention);
    if (!room || !Number.isFinite(seconds)) return null;
    return { seconds, keep: keepSet(room) };
  }

  /** The seconds after which a direct chat's files go, as its user here chose. */
  function dmMediaTtl([a, b]: readonly [string, string]): number {
    const [owner, peer] = rules.isLocal(a) ? [a, b] : [b, a];
    return periods.secondsOf(store.dmRetention(owner, peer)?.ttl);
  }

  /** By the room's id; of every other room nothing is deleted. */
  const timedRooms = (): Map<string, number> =>
    new Map(
      store
        .timedRooms()
        .map(({ id, retention }) => [id, periods.secondsOf(retention)] as const)
        .filter(([, seconds]) => Number.isFinite(seconds)),
    );

  /** A step that fails must not keep the next from running. */
  async function removed(steps: () => Iterable<number>): Promise<number> {
    if (stopped) return 0;
    try {
      return await runPaced(steps(), () => stopped);
    } catch (error) {
      if (!stopped) log(`удаление старого: ${errorMessage(error)}`);
      return 0;
    }
  }

  async function pass(): Promise<PruneCounts> {
    const rooms = timedRooms();
    const history =
      (await removed(() => store.pruneChats(periods.secondsOf))) +
      (await removed(() => store.pruneRoomCopies(rooms, roomPeriod)));
    if (history) {
      store.logDel('retention-history', {
        n: history,
        detail: 'автоудаление лички/комнаты, включённое явно',
      });
    }

    await removed(() => store.pruneQueues());
    await removed(() => store.prunePurged());
    await removed(() => store.pruneFedPending());
    await removed(() => store.pruneScheduled(FORGOTTEN_SENDS_MS));

    const groupMedia = await removed(() =>
      storage.pruneGroupMedia(({ room = '', at = 0 }) => {
        const seconds = rooms.get(room);
        // The record is read only for a file that seems due: the period may have changed since.
        const isDue = seconds !== undefined && at < now() - seconds * 1000;
        return (isDue && roomPeriod(room)?.seconds) || Number.POSITIVE_INFINITY;
      }),
    );
    const dmMedia = await removed(() => storage.pruneDmMedia(dmMediaTtl));
    if (groupMedia + dmMedia) {
      store.logDel('retention-media', {
        n: groupMedia + dmMedia,
        detail: 'файлы по явному сроку автоудаления',
      });
    }
    const journal = await removed(() => journals.pruneRoomJournals(rooms.keys()));
    return { history, media: 0, groupMedia, dmMedia, journal };
  }

  return {
    pruneAll() {
      running ??= pass().finally(() => {
        running = undefined;
      });
      return running;
    },
    stop() {
      stopped = true;
    },
  };
}
