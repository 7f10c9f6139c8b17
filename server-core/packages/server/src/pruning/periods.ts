/** The auto-delete periods that apply: users choose them, and the administrator's maximum may shorten them. */
import type { Config } from '../config/index.ts';
import { clampRetention, retentionSeconds } from '../retention.ts';
import type { Services } from '../services.ts';

export function createPeriods(cfg: Pick<Config, 'historyRetention'>) {
  /** The administrator's maximum is read each time. A lower one applies at once to periods that were chosen before. */
  function explicitTtl(chosen: unknown): string | null {
    return Number.isFinite(retentionSeconds(chosen)) ? clampRetention(chosen, cfg.historyRetention) : null;
  }
  return {
    /** The name of the period that applies. Null when nothing is deleted for its age. */
    explicitTtl,
    /** The period in seconds. Infinite when nothing is deleted for its age. */
    secondsOf: (chosen: unknown): number => retentionSeconds(explicitTtl(chosen)),
  };
}

export type PruningNeeds = Pick<Services, 'cfg' | 'store' | 'storage' | 'rooms' | 'now' | 'isEnding' | 'log'>;
export interface PruningParts extends PruningNeeds {
  readonly periods: ReturnType<typeof createPeriods>;
}
