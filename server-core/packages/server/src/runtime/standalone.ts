/** What a homeserver does for the process that it has to itself. */
import { createSpareMemory } from '@tarvesk/platform';
import { startCheckpointsWhenBusy } from '../store/index.ts';
import type { Area, Home } from './home.ts';

export function standaloneArea({ store, log }: Pick<Home, 'store' | 'log'>): Area {
  const checkpoints = startCheckpointsWhenBusy(store, log);
  return {
    jobs: [{ name: 'память', everyMs: 30_000, run: createSpareMemory() }],
    // The store is still open then.
    close: checkpoints.stop,
  };
}
