/** The routes of messages between users, and of what belongs to them, in the order in which they are tried. */
import type { Route } from '../route.ts';
import { ackRoutes } from './ack.ts';
import { archiveRoutes } from './archive.ts';
import { conversationRoutes } from './conversation.ts';
import { coverageRoutes } from './coverage.ts';
import { editRoutes } from './edit.ts';
import { historyRoutes } from './history.ts';
import { inboxRoutes } from './inbox.ts';
import { presenceRoutes } from './presence.ts';
import { relayTicketRoutes } from './relay-ticket.ts';
import { scheduleRoutes } from './schedule.ts';
import { selfSettingsRoutes, selfSignalRoutes } from './self.ts';
import { sendRoutes } from './send.ts';
import { shareLinkRoutes } from './share-links.ts';

type MessageServices = Parameters<typeof sendRoutes>[0] &
  Parameters<typeof shareLinkRoutes>[0] &
  Parameters<typeof coverageRoutes>[0] &
  Parameters<typeof conversationRoutes>[0] &
  Parameters<typeof presenceRoutes>[0] &
  Parameters<typeof selfSignalRoutes>[0] &
  Parameters<typeof relayTicketRoutes>[0] &
  Parameters<typeof editRoutes>[0];

export const messageRoutes = (services: MessageServices): Route[] => [
  ...shareLinkRoutes(services),
  ...sendRoutes(services),
  ...coverageRoutes(services),
  ...inboxRoutes(services),
  ...selfSettingsRoutes(services),
  ...archiveRoutes(services),
  ...conversationRoutes(services),
  ...historyRoutes(services),
  ...presenceRoutes(services),
  ...scheduleRoutes(services),
  ...ackRoutes(services),
  ...selfSignalRoutes(services),
  ...relayTicketRoutes(services),
  ...editRoutes(services),
];
