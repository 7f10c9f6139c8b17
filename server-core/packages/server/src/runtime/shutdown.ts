/** Ends a homeserver: no new work at once, and the files closed when the last answer is out. */
import type { Server } from 'node:http';
import { errorMessage, within } from '@tarvesk/platform';
import type { Services } from '../services.ts';
import type { RunningJobs } from './jobs.ts';

const LAST_ANSWERS_MS = 5000;

interface ShutdownNeeds {
  readonly servers: readonly Server[];
  readonly jobs: RunningJobs;
  readonly hubs: readonly { close(): void }[];
  readonly http: { close(): void };
  readonly services: Pick<Services, 'store' | 'storage' | 'delivered' | 'notices' | 'federation'>;
  /** What the process held for this homeserver. */
  readonly release: readonly (() => void)[];
  readonly log: (line: string) => void;
}

export function createShutdown({ servers, jobs, hubs, http, services, release, log }: ShutdownNeeds) {
  const {
    store,
    storage,
    delivered: { persistDelivered },
  } = services;

  /** Each step stands for itself: one that fails must not keep the next from running. */
  function each(steps: readonly (() => unknown)[]): void {
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        log(`остановка: ${errorMessage(error)}`);
      }
    }
  }

  // A server that found no free port has nothing to wait for, but its owner still uses the store.
  const asked = Promise.withResolvers<void>();
  const ended = servers.map((server) => new Promise((done) => server.once('close', done)));
  const closed = Promise.all([asked.promise, ...ended]).then(async () => {
    // What other homeservers have not taken by now goes into the outbox, for which the store must still be open.
    const notices = services.notices.receiptsSettled().then(services.federation.postsSettled);
    await within(LAST_ANSWERS_MS, notices);
    each([persistDelivered, () => storage.close(), () => store.close(), ...release]);
  });

  let closing = false;
  function closeAll(): void {
    if (closing) return;
    closing = true;
    asked.resolve();
    each([
      ...servers.map((server) => () => server.close()),
      ...hubs.map((hub) => () => hub.close()),
      jobs.stop,
      persistDelivered,
      () => http.close(),
    ]);
    // A closed server no longer ends requests that never arrive whole, and each would hold the process.
    const cut = () => each(servers.map((server) => () => server.closeAllConnections()));
    setTimeout(cut, LAST_ANSWERS_MS).unref();
  }
  return { closeAll, closed };
}
