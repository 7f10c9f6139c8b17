/** Groups and channels as an area of the homeserver: their routes, and jobs that run without a request. */
import { DAY_MS } from '@tarvesk/basics';
import { roomRoutes } from '../http/rooms/index.ts';
import type { Area, Home } from '../runtime/home.ts';

export const roomArea = (home: Home): Area => ({
  routes: roomRoutes(home),
  start: () => void home.rooms.remindReaders(home.isEnding),
  jobs: [
    { name: 'удаления в комнатах', everyMs: DAY_MS, run: home.rooms.tellOwedDeletions, firstAfterMs: 0 },
    {
      name: 'реестр групп',
      everyMs: 6 * 3_600_000,
      run: home.rooms.registrySyncAll,
      firstAfterMs: 30_000,
    },
  ],
});
