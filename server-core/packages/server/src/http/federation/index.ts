/** The routes between homeservers, in their order. */
import type { Route } from '../route.ts';
import { type DeliverNeeds, deliverRoutes } from './deliver.ts';
import { type DestructiveNeeds, destructiveRoutes } from './destructive.ts';
import { presenceRoutes, type ReadNeeds, verifyRoute } from './reads.ts';
import { type RecipientNeeds, recipientRoutes } from './recipients.ts';
import { previewRoute, type RoomNeeds, roomOpRoute } from './rooms.ts';

type FederationRouteNeeds = DeliverNeeds & DestructiveNeeds & RecipientNeeds & ReadNeeds & RoomNeeds;

export function federationRoutes(services: FederationRouteNeeds): Route[] {
  const deliver = deliverRoutes(services);
  const destructive = destructiveRoutes(services);
  return [
    previewRoute(services),
    ...presenceRoutes(services),
    verifyRoute(services),
    ...destructive.purges,
    ...recipientRoutes(services),
    ...deliver.messages,
    ...destructive.deletion,
    ...deliver.edits,
    ...destructive.deleteRequest,
    roomOpRoute(services),
    ...deliver.roomEvents,
  ];
}
