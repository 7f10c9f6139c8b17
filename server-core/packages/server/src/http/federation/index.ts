/** The routes between homeservers. */
import type { Route } from '../route.ts';
import { type DeliverNeeds, deliverRoutes } from './deliver.ts';
import { type DestructiveNeeds, destructiveRoutes } from './destructive.ts';
import { presenceRoutes, type ReadNeeds, verifyRoute } from './reads.ts';
import { type RecipientNeeds, recipientRoutes } from './recipients.ts';
import { previewRoute, type RoomNeeds, roomOpRoute } from './rooms.ts';

type FederationRouteNeeds = DeliverNeeds & DestructiveNeeds & RecipientNeeds & ReadNeeds & RoomNeeds;

export const federationRoutes = (services: FederationRouteNeeds): Route[] => [
  ...deliverRoutes(services),
  ...destructiveRoutes(services),
  ...recipientRoutes(services),
  ...presenceRoutes(services),
  verifyRoute(services),
  previewRoute(services),
  roomOpRoute(services),
];
