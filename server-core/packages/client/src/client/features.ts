/** Every feature of the client. Their order does not matter. */
import { accountFeatures } from './account/features.ts';
import { chatsFeatures } from './chats/features.ts';
import { deliveryFeatures } from './delivery/features.ts';
import { devicesFeatures } from './devices/features.ts';
import { epochFeatures } from './epoch/features.ts';
import { inboundFeatures } from './inbound/features.ts';
import { messagesFeatures } from './messages/features.ts';
import { netFeatures } from './net/features.ts';
import { realtimeFeatures } from './realtime/features.ts';
import { repairFeatures } from './repair/features.ts';
import { serverFeatures } from './server/features.ts';
import { stateFeatures } from './state/features.ts';
import { syncFeatures } from './sync/features.ts';
import type { Feature } from './types/client.ts';

export const features: readonly Feature[] = [
  ...stateFeatures,
  ...netFeatures,
  ...serverFeatures,
  ...accountFeatures,
  ...devicesFeatures,
  ...epochFeatures,
  ...syncFeatures,
  ...messagesFeatures,
  ...chatsFeatures,
  ...inboundFeatures,
  ...repairFeatures,
  ...deliveryFeatures,
  ...realtimeFeatures,
];
