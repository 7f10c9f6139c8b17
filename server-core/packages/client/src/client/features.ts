/** Every feature of the client. Their order does not matter. */
import { accountFeatures } from './account/features.ts';
import { accountEndFeatures } from './account-end/features.ts';
import { callsFeatures } from './calls/features.ts';
import { chatsFeatures } from './chats/features.ts';
import { deliveryFeatures } from './delivery/features.ts';
import { devicesFeatures } from './devices/features.ts';
import { driveFeatures } from './drive/features.ts';
import { epochFeatures } from './epoch/features.ts';
import { giftsFeatures } from './gifts/features.ts';
import { inboundFeatures } from './inbound/features.ts';
import { mediaFeatures } from './media/features.ts';
import { messagesFeatures } from './messages/features.ts';
import { netFeatures } from './net/features.ts';
import { purgeFeatures } from './purge/features.ts';
import { realtimeFeatures } from './realtime/features.ts';
import { repairFeatures } from './repair/features.ts';
import { roomsFeatures } from './rooms/features.ts';
import { serverFeatures } from './server/features.ts';
import { siteSignInFeatures } from './site-sign-in/features.ts';
import { stateFeatures } from './state/features.ts';
import { syncFeatures } from './sync/features.ts';
import type { Client, Feature } from './types/client.ts';
import type { ClientFields, ClientGetters } from './types/fields.ts';
import { vpnFeatures } from './vpn/features.ts';
import { walletFeatures } from './wallet/features.ts';

export const features = [
  ...stateFeatures,
  ...netFeatures,
  ...serverFeatures,
  ...accountFeatures,
  ...accountEndFeatures,
  ...devicesFeatures,
  ...epochFeatures,
  ...syncFeatures,
  ...messagesFeatures,
  ...chatsFeatures,
  ...purgeFeatures,
  ...inboundFeatures,
  ...repairFeatures,
  ...deliveryFeatures,
  ...realtimeFeatures,
  ...mediaFeatures,
  ...driveFeatures,
  ...roomsFeatures,
  ...callsFeatures,
  ...walletFeatures,
  ...giftsFeatures,
  ...vpnFeatures,
  ...siteSignInFeatures,
] as const satisfies readonly Feature[];

type MembersOf<F> = F extends (client: never) => infer Members ? keyof Members : never;
type Provided = MembersOf<(typeof features)[number]> | keyof ClientFields | keyof ClientGetters;
type Promised = { [K in keyof Client]-?: {} extends Pick<Client, K> ? never : K }[keyof Client];
type None<Members extends never> = Members;

/** An error here names members of `Client` that no feature provides: a feature is missing in a list. */
export type Forgotten = None<Exclude<Promised, Provided>>;
/** An error here names members that a feature provides and `Client` does not know. */
export type Undeclared = None<Exclude<Provided, keyof Client>>;
