/** The routes of media files. */
import type { Routes } from '../route.ts';
import { chunkRoutes } from './chunks.ts';
import { federatedMediaRoutes } from './federated.ts';
import { manageRoutes } from './manage.ts';
import { pushAheadRoutes } from './push-ahead.ts';
import { readRoutes } from './read.ts';
import { uploadRoutes } from './upload.ts';

export const mediaRoutes: Routes = (services) => [
  ...uploadRoutes(services),
  ...manageRoutes(services),
  ...pushAheadRoutes(services),
  ...chunkRoutes(services),
  ...readRoutes(services),
  ...federatedMediaRoutes(services),
];
