/** The table of the homeserver's periodic jobs, and their common start and end. */
import { every } from '@tarvesk/platform';
import { numberFromEnv } from '../config/sources.ts';
import type { OAuthService } from '../oauth/index.ts';
import type { RelayHub } from '../realtime/call-relay.ts';
import type { ClientHub } from '../realtime/client-hub.ts';
import type { LiveSockets } from '../realtime/live.ts';
import { createRepush, repushEveryMs, repushMsFromEnv } from '../realtime/repush.ts';
import type { Services } from '../services.ts';
import type { Condition } from './condition.ts';

interface PeriodicJob {
  readonly name: string;
  readonly everyMs: number;
  readonly run: () => unknown;
  /** When it runs for the first time, if not after one period. */
  readonly firstAfterMs?: number;
  /** Ends a long pass early, at its next step. */
  readonly stop?: () => void;
}

export interface RunningJobs {
  stop(): void;
}

export function startJobs(jobs: readonly PeriodicJob[], log: (line: string) => void): RunningJobs {
  const running = jobs.map(({ name, everyMs, run, firstAfterMs, stop }) => {
    const job = every(name, everyMs, run, { log });
    if (firstAfterMs === 0) void job.run();
    const first = firstAfterMs ? setTimeout(job.run, firstAfterMs).unref() : undefined;
    return { job, first, stop };
  });
  return {
    stop() {
      for (const { job, first, stop } of running) {
        clearTimeout(first);
        job.stop();
        stop?.();
      }
    },
  };
}

interface JobNeeds {
  readonly condition: Pick<Condition, 'check'>;
  readonly oauth: Pick<OAuthService, 'prune'>;
  readonly services: Services;
  readonly live: LiveSockets;
  readonly hub: Pick<ClientHub, 'heartbeat'>;
  readonly relay: Pick<RelayHub, 'heartbeat'>;
}

export function homeserverJobs({ condition, oauth, services, live, hub, relay }: JobNeeds): PeriodicJob[] {
  const {
    store,
    now,
    rooms,
    federation: { drainOutbox },
    scheduled: { drainScheduled },
    delivered: { persistDelivered },
    pruning,
    accountEnd,
    legacy,
  } = services;
  const repushMs = repushMsFromEnv();
  const { repushUnacked } = createRepush({ store, live, repushMs, now });
  return [
    { name: 'повторная отправка', everyMs: repushEveryMs(repushMs), run: repushUnacked },
    { name: 'пульс соединений', everyMs: 30_000, run: hub.heartbeat },
    { name: 'пульс звонков', everyMs: 30_000, run: relay.heartbeat },
    {
      name: 'удаление старого',
      everyMs: 3_600_000,
      run: pruning.pruneAll,
      stop: pruning.stop,
      firstAfterMs: 0,
    },
    {
      name: 'удаление аккаунтов',
      everyMs: numberFromEnv('TARVESK_DELETE_TICK_MS', 600_000, 1000),
      run: accountEnd.runAccountDeletions,
      stop: accountEnd.stop,
    },
    {
      name: 'наследство',
      everyMs: numberFromEnv('TARVESK_LEGACY_TICK_MS', 3_600_000, 1000),
      run: legacy.runLegacy,
    },
    { name: 'исходящая федерация', everyMs: 20_000, run: drainOutbox },
    { name: 'отложенные отправки', everyMs: 20_000, run: drainScheduled },
    { name: 'вход на сайты', everyMs: 600_000, run: oauth.prune },
    { name: 'состояние', everyMs: 60_000, run: condition.check, firstAfterMs: 0 },
    { name: 'счётчик доставки', everyMs: 30_000, run: persistDelivered },
    { name: 'реестр групп', everyMs: 6 * 3_600_000, run: rooms.registrySyncAll, firstAfterMs: 30_000 },
  ];
}
