/** Makes the homeserver's components, and gives each the others that it uses. */
import type { HttpClient } from '@tarvesk/platform';
import { createAccountEnd } from '../account-end/index.ts';
import { createLockout } from '../accounts/index.ts';
import { createCalls } from '../calls/index.ts';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import {
  createDeliveredCounter,
  createDelivery,
  createScheduledSends,
  type Delivery,
} from '../delivery/index.ts';
import { createFederation } from '../federation/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { createLegacy } from '../legacy/index.ts';
import { createMessages } from '../messages/index.ts';
import { createNotices } from '../notices/index.ts';
import { createPresence, createPushWake } from '../presence/index.ts';
import { createPruning } from '../pruning/index.ts';
import { createClientHub } from '../realtime/client-hub.ts';
import { createLive } from '../realtime/live.ts';
import { createRoomOps } from '../room-ops/index.ts';
import type { Services } from '../services.ts';
import { createMediaAccess } from '../storage/index.ts';

type Foundations = Pick<
  Services,
  'cfg' | 'rules' | 'store' | 'storage' | 'intake' | 'version' | 'now' | 'isEnding' | 'log'
> & {
  readonly identity: ServerIdentity;
  readonly http: HttpClient;
  /** Gives the dead drops when somebody needs them. They are made after the components, which they use. */
  readonly deadDrops?: () => DeadDrops | null;
  /** How long the server waits for other homeservers. Only tests set it. */
  readonly staleMs?: number;
  readonly patienceMs?: number;
  /** Members of components that a test replaces, such as requests to other homeservers. */
  readonly replace?: Replacements;
};

type Replaceable = 'live' | 'federation' | 'presence' | 'pushWake' | 'rooms';
type Replacements = { readonly [Group in Replaceable]?: Partial<Services[Group]> };

export function createComponents({ replace = {}, ...foundations }: Foundations) {
  const { cfg, rules, store, now } = foundations;
  const live = { ...createLive({ store }), ...replace.live };
  const delivered = createDeliveredCounter(store);
  // The outbox and delivery use each other: one tells senders what became of a message, the other hands messages
  // over.
  const dlvNotify: Delivery['dlvNotify'] = (...fate) => delivery.dlvNotify(...fate);
  const media = createMediaAccess({
    storage: foundations.storage,
    rooms: {
      mediaRefusal: (...upload) => rooms.mediaRefusal(...upload),
      mediaDriveDays: (roomId) => rooms.mediaDriveDays(roomId),
      hasMemberAt: (...question) => rooms.hasMemberAt(...question),
    },
  });
  const federation = { ...createFederation({ ...foundations, media, dlvNotify }), ...replace.federation };
  const shared = { ...foundations, live, federation, federationPost: federation.federationPost };

  const presence = { ...createPresence(shared), ...replace.presence };
  const pushWake = {
    ...createPushWake({ ...shared, allowPrivate: cfg.federationAllowPrivate === true }),
    ...replace.pushWake,
  };
  const { wakePush, wakeClosed } = pushWake;
  const delivery = createDelivery({
    ...shared,
    wakePush,
    bumpDelivered: delivered.bumpDelivered,
    mayPost: (...question) => rooms.mayPost(...question),
    mayPostAway: (...question) => rooms.mayPostAway(...question),
  });
  // Notices and rooms use each other: a room says who may delete a message, and its operations send notices.
  const rooms = {
    ...createRoomOps({
      ...shared,
      delivered,
      presence,
      delivery,
      notices: {
        routeInvite: (...invitation) => notices.routeInvite(...invitation),
        routeDeletion: (...deletion) => notices.routeDeletion(...deletion),
      },
    }),
    ...replace.rooms,
  };
  const notices = createNotices({ ...shared, delivery, rooms });
  const accountEnd = createAccountEnd({
    ...shared,
    pushWake,
    delivery,
    rooms,
    legacy: {
      configure: (...settings) => legacy.configure(...settings),
      answer: (...answer) => legacy.answer(...answer),
    },
  });
  const legacy = createLegacy({ ...shared, presence, pushWake, delivery, accountEnd });
  const calls = createCalls(foundations);
  const hub = createClientHub({ store, live, presence, wakeClosed, clientIp: rules.clientIp, now });

  const services: Services = {
    ...foundations,
    lockout: createLockout(now),
    delivered,
    live,
    presence,
    pushWake,
    delivery,
    scheduled: createScheduledSends({ ...shared, delivery, rooms, peerOnline: presence.peerOnline }),
    federation,
    media,
    notices,
    messages: createMessages({ ...foundations, live, delivery, notices, rooms }),
    tickets: calls.tickets,
    pruning: createPruning({ ...foundations, rooms }),
    accountEnd,
    legacy,
    rooms,
  };
  return { services, live, hub, calls };
}
