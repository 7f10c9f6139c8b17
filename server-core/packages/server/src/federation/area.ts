/**
 * The federation as an area: the routes for other homeservers, the outbox, and the last notices of a server that
 * ends.
 */
import { within } from '@tarvesk/basics';
import { federationRoutes } from '../http/federation/index.ts';
import type { Area, Home } from '../runtime/home.ts';

const LAST_NOTICES_MS = 5000;

export const federationArea = (home: Home): Area => {
  const { federation, notices, rooms } = home;
  async function lastNotices(): Promise<void> {
    await Promise.all([notices.receiptsSettled(), rooms.eventsSettled()]);
    await federation.postsSettled();
  }

  return {
    routes: federationRoutes(home),
    jobs: [{ name: 'исходящая федерация', everyMs: 20_000, run: federation.drainOutbox, firstAfterMs: 0 }],
    // The last notices go into the outbox if other homeservers don't take them in time. So the store is closed only
    // after that.
    close: () => within(LAST_NOTICES_MS, lastNotices()),
  };
};
