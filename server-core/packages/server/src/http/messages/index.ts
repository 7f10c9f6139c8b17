/** The routes of messages between users, and of what belongs to them. */
import type { Services } from '../../services.ts';
import type { Route } from '../route.ts';
import { ackRoutes } from './ack.ts';
import { archiveRoutes } from './archive.ts';
import { conversationRoutes } from './conversation.ts';
import { editRoutes } from './edit.ts';
import { historyRoutes } from './history.ts';
import { inboxRoutes } from './inbox.ts';
import { presenceRoutes } from './presence.ts';
import { recipientRoutes } from './recipients.ts';
import { relayTicketRoutes } from './relay-ticket.ts';
import { scheduleRoutes } from './schedule.ts';
import { selfSettingsRoutes, selfSignalRoutes } from './self.ts';
import { sendRoutes } from './send.ts';
import { shareLinkRoutes } from './share-links.ts';

export const messageRoutes = (services: Services): Route[] => [
  ...shareLinkRoutes(services),
  ...sendRoutes(services),
  ...recipientRoutes(services),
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
