/** Removes what has outlived its time: what direct chats with auto-delete hold, and records that nobody needs. */
import { errorMessage } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import { retentionSeconds } from '../retention.ts';
import type { Services } from '../services.ts';
import type { Store } from '../store/index.ts';

/** Sends that never went out although their time has passed. */
const FORGOTTEN_SENDS_MS = 400 * 86_400_000;

interface PruningNeeds extends Pick<Services, 'rules' | 'log'> {
  store: Pick<
    Store,
    | 'pruneHistory'
    | 'dmRetention'
    | 'logDel'
    | 'pruneQueues'
    | 'prunePurged'
    | 'pruneFedPending'
    | 'pruneScheduled'
  >;
  storage: Pick<Services['storage'], 'pruneDmMedia'>;
  cfg: Pick<Config, 'historyRetention'>;
}

export function createPruning({ store, storage, cfg, log, rules: { isLocal } }: PruningNeeds): {
  pruneAll(): void;
} {
  /** The administrator's maximum shortens what users have chosen, and deletes nothing where they chose nothing. */
  function effectiveSeconds(ttl = ''): number {
    const chosen = retentionSeconds(ttl);
    return Number.isFinite(chosen) ? Math.min(chosen, retentionSeconds(cfg.historyRetention)) : chosen;
  }

  function pruneChats(): void {
    const n = store.pruneHistory(
      ({ roomId, envelope }, userId, { dm }) => {
        if (roomId || !envelope) return Number.POSITIVE_INFINITY;
        const { from, sp = '' } = envelope;
        return effectiveSeconds(dm.get(from && from !== userId ? from : sp)?.ttl);
      },
      (_userId, { dm }) => dm.size > 0,
    );
    if (n) store.logDel('retention-history', { n, detail: 'автоудаление лички/комнаты, включённое явно' });
  }

  function pruneMedia(): void {
    const n = storage.pruneDmMedia(([a, b]) => {
      const [owner, peer] = isLocal(a) ? [a, b] : [b, a];
      return effectiveSeconds(store.dmRetention(owner, peer)?.ttl);
    });
    if (n) store.logDel('retention-media', { n, detail: 'файлы по явному сроку автоудаления' });
  }

  const steps = [
    pruneChats,
    () => store.pruneQueues(),
    () => store.prunePurged(),
    () => store.pruneFedPending(),
    () => store.pruneScheduled(FORGOTTEN_SENDS_MS),
    pruneMedia,
  ];

  return {
    pruneAll() {
      for (const step of steps) {
        try {
          step();
        } catch (error) {
          log(`удаление старого: ${errorMessage(error)}`);
        }
      }
    },
  };
}
