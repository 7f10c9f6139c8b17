/** The routes between homeservers. */
import type { Services } from '../../services.ts';
import type { Route } from '../route.ts';
import { deliverRoutes } from './deliver.ts';
import { destructiveRoutes } from './destructive.ts';
import { readRoutes } from './reads.ts';
import { recipientRoutes } from './recipients.ts';
import { roomRoutes } from './rooms.ts';

export const federationRoutes = (services: Services): Route[] => [
  ...deliverRoutes(services),
  ...destructiveRoutes(services),
  ...recipientRoutes(services),
  ...readRoutes(services),
  ...roomRoutes(services),
];
