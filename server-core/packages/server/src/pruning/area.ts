/**
 * Old data goes every hour, and never at the start: while this server was off, people may have chosen to keep it longer. Of
 * direct chats their homeservers, which try every five minutes, say so by then; those of groups are asked. Some servers are on
 * for less than an hour at a time.
 */
import { MINUTE_MS } from '@tarvesk/basics';
import type { Area, Home } from '../runtime/home.ts';

export const pruningArea = ({ pruning, rooms }: Pick<Home, 'pruning' | 'rooms'>): Area => ({
  jobs: [
    {
      name: 'удаление старого',
      everyMs: 60 * MINUTE_MS,
      run: () => rooms.askPeriods().then(pruning.pruneAll),
      firstAfterMs: 10 * MINUTE_MS,
    },
  ],
});
