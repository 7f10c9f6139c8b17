/** After which time messages and files go, as users chose it and as the administrator's maximum leaves it. */
import type { Config } from '../config/index.ts';
import { clampRetention, retentionSeconds } from '../retention.ts';
import type { Services } from '../services.ts';

export function createPeriods(cfg: Pick<Config, 'historyRetention'>) {
  /** Asked anew at every use: a lower maximum shortens at once what was chosen before. */
  function explicitTtl(chosen: unknown): string | null {
    return Number.isFinite(retentionSeconds(chosen)) ? clampRetention(chosen, cfg.historyRetention) : null;
  }
  return {
    /** The name of the period in force; null where nothing is deleted by age. */
    explicitTtl,
    /** Infinite where nothing is deleted by age. */
    secondsOf: (chosen: unknown): number => retentionSeconds(explicitTtl(chosen)),
  };
}

export type PruningNeeds = Pick<Services, 'cfg' | 'store' | 'storage' | 'rooms' | 'now' | 'isEnding' | 'log'>;
export interface PruningParts extends PruningNeeds {
  readonly periods: ReturnType<typeof createPeriods>;
}
