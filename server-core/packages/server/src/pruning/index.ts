/** Removes what has outlived its time. */
import type { Services } from '../services.ts';
import { createLeftGroups } from './left-groups.ts';
import { createPeriods } from './periods.ts';
import { createPruneAll, type PruneAll } from './prune-all.ts';
import { createRoomJournals } from './room-journals.ts';

export type Pruning = PruneAll;

export function createPruning(
  needs: Pick<Services, 'cfg' | 'store' | 'storage' | 'rules' | 'rooms' | 'now' | 'log'>,
): Pruning {
  const periods = createPeriods(needs.cfg);
  const journals = createRoomJournals({ ...needs, periods });
  return createPruneAll({ ...needs, periods, journals, pruneLeftGroups: createLeftGroups(needs) });
}
