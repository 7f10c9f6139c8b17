/** The hourly job that looks for owners of a digital legacy who have been silent for too long. */
import { numberFromEnv } from '../config/sources.ts';
import type { Area, Home } from '../runtime/home.ts';

export const legacyArea = ({ legacy }: Home): Area => ({
  jobs: [
    {
      name: 'наследство',
      everyMs: numberFromEnv('TARVESK_LEGACY_TICK_MS', 3_600_000, 1000),
      run: legacy.runLegacy,
    },
  ],
});
