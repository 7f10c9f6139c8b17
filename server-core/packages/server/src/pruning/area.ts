/** Old data goes at the start and every hour. */
import type { Area, Home } from '../runtime/home.ts';

export const pruningArea = ({ pruning: { pruneAll, stop } }: Home): Area => ({
  jobs: [{ name: 'удаление старого', everyMs: 3_600_000, run: pruneAll, stop, firstAfterMs: 0 }],
});
