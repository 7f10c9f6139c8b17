/** The routes between homeservers. */
import type { Routes } from '../route.ts';
import { deliverRoutes } from './deliver.ts';
import { destructiveRoutes } from './destructive.ts';
import { readRoutes } from './reads.ts';
import { recipientRoutes } from './recipients.ts';
import { roomRoutes } from './rooms.ts';

export const federationRoutes: Routes = (services) => [
  ...deliverRoutes(services),
  ...destructiveRoutes(services),
  ...recipientRoutes(services),
  ...readRoutes(services),
  ...roomRoutes(services),
];
