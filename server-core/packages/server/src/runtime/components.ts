/** Makes the homeserver's components and hands each its collaborators. */
import type { HttpClient } from '@tarvesk/platform';
import { createDelivery, createScheduledSends } from '../delivery/index.ts';
import { createFederation } from '../federation/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { createNotices } from '../notices/index.ts';
import { createPresence, createPushWake } from '../presence/index.ts';
import { createRelayHub } from '../realtime/call-relay.ts';
import { createClientHub } from '../realtime/client-hub.ts';
import { createLive } from '../realtime/live.ts';
import { createRelayTickets } from '../realtime/relay-ticket.ts';
import { unknownRooms } from '../room-ops/unknown-rooms.ts';
import type { Delivery, Rules, Services } from '../services.ts';
import { createDeliveredCounter } from './delivered-counter.ts';
import { createLockout } from './lockout.ts';

type Foundations = Pick<Services, 'cfg' | 'store' | 'storage' | 'version' | 'now' | 'log'> & {
  readonly rules: Rules;
  readonly identity: ServerIdentity;
  readonly http: HttpClient;
};

export function createComponents(foundations: Foundations) {
  const { cfg, rules, store, now } = foundations;
  const live = createLive({ store });
  const counter = createDeliveredCounter(store);
  const rooms = unknownRooms(rules);

  // The outbox tells senders what became of a message, and delivery hands messages to the outbox.
  const dlvNotify: Delivery['dlvNotify'] = (...fate) => delivery.dlvNotify(...fate);
  const federation = createFederation({ ...foundations, dlvNotify });
  const shared = { ...foundations, live, federation, federationPost: federation.federationPost };

  const presence = createPresence(shared);
  const pushWake = createPushWake({ ...shared, allowPrivate: cfg.federationAllowPrivate === true });
  const delivery = createDelivery({
    ...shared,
    wakePush: pushWake.wakePush,
    bumpDelivered: counter.bumpDelivered,
  });
  const tickets = createRelayTickets({ store, relayAuth: cfg.relayAuth, now });
  const relay = createRelayHub(tickets);
  const hub = createClientHub({ store, live, presence, wakePush: pushWake.wakePush, relay, now });

  const services: Services = {
    ...rules,
    ...createLockout(now),
    ...counter,
    ...live,
    ...presence,
    ...pushWake,
    ...delivery,
    ...createScheduledSends({ ...shared, delivery, rooms, peerOnline: presence.peerOnline }),
    ...federation,
    ...createNotices({ ...shared, delivery }),
    ...tickets,
    cfg,
    store,
    storage: foundations.storage,
    rooms,
    version: foundations.version,
    now,
    log: foundations.log,
  };
  return { services, live, hub, relay };
}
