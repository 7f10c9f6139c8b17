/** The end of an account, and what its owner settles for the time after. */
import type { Route } from '../route.ts';
import { type DeletionRouteNeeds, deletionRoutes } from './deletion.ts';
import { type LegacyRouteNeeds, legacyRoutes } from './legacy.ts';

export const accountEndRoutes = (services: DeletionRouteNeeds & LegacyRouteNeeds): Route[] => [
  ...legacyRoutes(services),
  ...deletionRoutes(services),
];
