/** The routes of media files. */
import type { Services } from '../../services.ts';
import type { Route } from '../route.ts';
import { chunkRoutes } from './chunks.ts';
import { federatedMediaRoutes } from './federated.ts';
import { manageRoutes } from './manage.ts';
import { pushAheadRoutes } from './push-ahead.ts';
import { readRoutes } from './read.ts';
import { uploadRoutes } from './upload.ts';

type Needs = Pick<Services, 'rules' | 'storage' | 'media' | 'federation' | 'notices'>;

export const mediaRoutes = (services: Needs): Route[] => [
  ...uploadRoutes(services),
  ...manageRoutes(services),
  ...pushAheadRoutes(services),
  ...chunkRoutes(services),
  ...readRoutes(services),
  ...federatedMediaRoutes(services),
];
