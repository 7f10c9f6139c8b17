/** Ends a homeserver: no new work at once, and the files closed when the last answer is out. */
import type { Server } from 'node:http';
import type { Services } from '../services.ts';
import type { RunningJobs } from './periodic-jobs.ts';

interface ShutdownNeeds {
  readonly servers: readonly Server[];
  readonly jobs: RunningJobs;
  readonly hubs: readonly { close(): void }[];
  readonly http: { close(): void };
  readonly services: Pick<Services, 'store' | 'storage' | 'persistDelivered'>;
  readonly unlock: () => void;
  readonly log: (line: string) => void;
}

export function createShutdown({ servers, jobs, hubs, http, services, unlock, log }: ShutdownNeeds) {
  const { store, storage, persistDelivered } = services;

  /** Each step stands for itself: one that fails must not keep the next from running. */
  function each(steps: readonly (() => unknown)[]): void {
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        log(`остановка: ${error instanceof Error ? error.message : error}`);
      }
    }
  }

  const ended = Promise.all(servers.map((server) => new Promise((done) => server.once('close', done))));
  const closed = ended.then(() =>
    each([persistDelivered, () => storage.close(), () => store.close(), unlock]),
  );

  let closing = false;
  function closeAll(): void {
    if (closing) return;
    closing = true;
    each([
      ...servers.map((server) => () => server.close()),
      ...hubs.map((hub) => () => hub.close()),
      jobs.stop,
      persistDelivered,
      () => http.close(),
    ]);
  }
  return { closeAll, closed };
}
