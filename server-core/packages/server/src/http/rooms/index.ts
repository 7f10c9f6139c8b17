/** The routes by which clients use groups and channels. */
import type { Routes } from '../route.ts';
import { aboutRoutes } from './about.ts';
import { branchRoutes } from './branches.ts';
import { catalogueRoutes } from './catalogue.ts';
import { deleteMessageRoutes } from './delete-message.ts';
import { operationRoutes } from './operations.ts';

export const roomRoutes: Routes = (services) => [
  ...aboutRoutes(services),
  ...catalogueRoutes(services),
  ...operationRoutes(services),
  ...branchRoutes(services),
  ...deleteMessageRoutes(services),
];
