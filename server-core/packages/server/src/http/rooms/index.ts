/** The routes by which clients use groups and channels. */
import type { Services } from '../../services.ts';
import type { Route } from '../route.ts';
import { aboutRoutes } from './about.ts';
import { branchRoutes } from './branches.ts';
import { catalogueRoutes } from './catalogue.ts';
import { deleteMessageRoutes } from './delete-message.ts';
import { journalRoutes } from './journal.ts';
import { operationRoutes } from './operations.ts';

type Needs = Pick<Services, 'rooms' | 'store' | 'cfg' | 'rules' | 'messages' | 'federation'>;

export const roomRoutes = (services: Needs): Route[] => [
  ...aboutRoutes(services),
  ...journalRoutes(services),
  ...catalogueRoutes(services),
  ...operationRoutes(services),
  ...branchRoutes(services),
  ...deleteMessageRoutes(services),
];
