/** The one ordered list of routes; each group stands in a file of its own. */
import type { Route } from './route.ts';

interface RouteGroups {
  readonly discovery: readonly Route[];
  readonly udpAnnounce: readonly Route[];
  readonly oauth: readonly Route[];
  readonly health: readonly Route[];
  readonly clientConfig: readonly Route[];
  readonly accounts: readonly Route[];
  readonly accountEnd: readonly Route[];
  readonly people: readonly Route[];
  readonly messages: readonly Route[];
  readonly rooms: readonly Route[];
  readonly media: readonly Route[];
  readonly wallet: readonly Route[];
  readonly linkPreview: readonly Route[];
  readonly federation: readonly Route[];
  readonly cluster: readonly Route[];
  readonly admin: readonly Route[];
}

export const routeOrder = (groups: RouteGroups): Route[] => [
  ...groups.discovery,
  ...groups.udpAnnounce,
  ...groups.oauth,
  ...groups.health,
  ...groups.clientConfig,
  ...groups.accounts,
  ...groups.accountEnd,
  ...groups.people,
  ...groups.messages,
  ...groups.rooms,
  ...groups.media,
  ...groups.wallet,
  ...groups.linkPreview,
  ...groups.federation,
  ...groups.cluster,
  ...groups.admin,
];
