/** The distributed drive as an area of the homeserver. */
import { driveRoutes } from '../http/drive/index.ts';
import type { Area, Home } from '../runtime/home.ts';

export const driveArea = ({ drive }: Pick<Home, 'drive'>): Area => ({
  routes: driveRoutes(drive),
  jobs: [
    {
      name: 'тариф диска',
      everyMs: drive.tariff.periodMs,
      run: drive.tariff.refresh,
      firstAfterMs: 0,
    },
  ],
});
