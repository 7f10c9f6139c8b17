/**
 * Old data goes every hour, and never at the start: while this server was off, people may have chosen to keep it longer, and
 * their homeservers say so by then.
 */
import type { Area, Home } from '../runtime/home.ts';

export const pruningArea = ({ pruning: { pruneAll, stop } }: Home): Area => ({
  jobs: [{ name: 'удаление старого', everyMs: 3_600_000, run: pruneAll, stop }],
});
