/** Removes what has outlived its time. */
import type { Services } from '../services.ts';
import { createMediaTags, type MediaTags } from './media-tags.ts';
import { createPeriods } from './periods.ts';
import { createPruneAll, type PruneAll } from './prune-all.ts';

export interface Pruning extends PruneAll, MediaTags {}

export function createPruning(
  needs: Pick<Services, 'cfg' | 'store' | 'storage' | 'rules' | 'now' | 'log'>,
): Pruning {
  const periods = createPeriods(needs.cfg);
  const tags = createMediaTags({ ...needs, periods });
  return { ...tags, ...createPruneAll({ ...needs, periods, dmMediaTtl: tags.dmMediaTtl }) };
}
