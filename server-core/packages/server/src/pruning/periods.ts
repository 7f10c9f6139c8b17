/** After which time messages and files go, as users chose it and as the administrator's maximum leaves it. */
import type { Config } from '../config/index.ts';
import { clampRetention, retentionSeconds } from '../retention.ts';

export interface Periods {
  /** The name of the period in force; null where nothing is deleted by age. */
  explicitTtl(chosen: unknown): string | null;
  /** Infinite where nothing is deleted by age. */
  secondsOf(chosen: unknown): number;
}

export function createPeriods(cfg: Pick<Config, 'historyRetention'>): Periods {
  /** Asked anew at every use: a lower maximum shortens at once what was chosen before. */
  function explicitTtl(chosen: unknown): string | null {
    return Number.isFinite(retentionSeconds(chosen)) ? clampRetention(chosen, cfg.historyRetention) : null;
  }
  return { explicitTtl, secondsOf: (chosen) => retentionSeconds(explicitTtl(chosen)) };
}
