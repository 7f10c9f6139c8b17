/** The administrators' panel as an area of the homeserver. */
import { resolve4 } from 'node:dns/promises';
import { HOUR_MS } from '@tarvesk/basics';
import { adminRoutes } from '../http/admin/index.ts';
import type { Area, Home } from '../runtime/home.ts';
import { createAdministration } from './index.ts';

export function administrationArea(home: Home): Area {
  const administration = createAdministration({ ...home, resolve4 });
  return {
    routes: adminRoutes(administration),
    jobs: [{ name: 'срок хранения', everyMs: HOUR_MS, run: administration.storage.shorten }],
  };
}
