/** Everything between this homeserver and the others, wired together. */
import { DAY_MS } from '@tarvesk/basics';
import type { HostLookup, HttpClient } from '@tarvesk/platform';
import type { Intake } from '../accounts/intake.ts';
import { numberFromEnv } from '../config/sources.ts';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import type { Delivery } from '../delivery/index.ts';
import { publicKeys, type ServerIdentity } from '../identity.ts';
import type { Services } from '../services.ts';
import type { FederationStore, Store } from '../store/index.ts';
import { createAttempt } from './attempt.ts';
import { createActingDomain, createBinding } from './binding.ts';
import { createCallerLimit } from './caller-limit.ts';
import { createCheck } from './check.ts';
import { createGate } from './gate.ts';
import { createMediaPull } from './media-pull.ts';
import { createMediaPush } from './media-push.ts';
import { createMediaReceive } from './media-receive.ts';
import { createMediaSigning } from './media-signing.ts';
import { createOutbox } from './outbox.ts';
import { createPeerAddress } from './peer-address.ts';
import { createPeerKeys } from './peer-keys.ts';
import { createLookAfterPlaced } from './placed.ts';
import type { RoomsNow } from './room-event-now.ts';
import { createSecondRoad } from './second-road.ts';
import { createSending } from './send.ts';
import { createSigning } from './signing.ts';
import { createWaitingList } from './waiting-list.ts';

export type { HomeAsker } from './ask-home.ts';
export { CHANNEL_EVENT } from './attempt.ts';
export { roomDomainOf } from './binding.ts';
export { isPassingRefusal } from './check.ts';
export { MAX_JOINED } from './joined-messages.ts';
export { createOvertaken } from './overtaken.ts';
export { eventsIn, type RoomNews } from './room-news.ts';
export type * from './types.ts';

interface FederationNeeds extends Pick<Services, 'cfg' | 'rules' | 'storage' | 'media' | 'now' | 'log'> {
  intake: Pick<Intake, 'records' | 'needful'>;
  store: FederationStore & RoomsNow & Pick<Store, '_meta' | '_together' | 'addPeer'>;
  identity: ServerIdentity;
  http: Pick<HttpClient, 'request' | 'open'>;
  dlvNotify: Delivery['dlvNotify'];
  /**
   * The dead-drop nodes, over which requests reach homeservers that don't answer directly. Null when they are switched
   * off.
   */
  deadDrops?: () => DeadDrops | null;
  lookup?: HostLookup;
  /** How long another homeserver may be silent before senders of messages are told. */
  staleMs?: number;
  /** How long a sender waits for another homeserver before the request is queued. */
  patienceMs?: number;
}

export function createFederation(needs: FederationNeeds) {
  const {
    rules,
    identity,
    deadDrops = () => null,
    staleMs = numberFromEnv('TARVESK_FED_STALE_MS', DAY_MS, 1000),
  } = needs;
  const limited = createCallerLimit();
  const peers = createPeerAddress(needs);
  const signing = createSigning({ ...needs, actingDomain: createActingDomain(rules) });
  const keys = createPeerKeys({
    ...needs,
    peers,
    limited,
    ownKeys: publicKeys(identity),
    directory: (...domain) => deadDrops()?.keysOf(...domain) ?? null,
    keepTold: (domain) => deadDrops()?.keep(domain),
  });
  const attempt = createAttempt({ ...needs, signFed: signing.signFed, peers });
  const road = createSecondRoad({ ...needs, deadDrops, attempt });
  const shared = { ...needs, peers, limited, attempt, staleMs, road, list: createWaitingList(needs) };
  const { retryPushes, ...mediaPush } = createMediaPush({ ...shared, signFedHeader: signing.signFedHeader });
  const { drainOutbox, lookAgain } = createOutbox({
    ...shared,
    retryPushes,
    lookAfterPlaced: createLookAfterPlaced({ ...needs, deadDrops, road, isVouchedFor: keys.isVouchedFor }),
  });
  const check = createCheck({ rules, fedKeyOf: keys.fedKeyOf, now: needs.now });
  const fedCheck: typeof check = async (claim) => {
    const result = await check(claim);
    if (result.ok) keys.keep(result.origin);
    return result;
  };
  const sending = createSending({ ...shared, fedKeyOf: keys.fedKeyOf, lookAgain });
  return {
    ...signing,
    ...sending,
    ...createGate({ ...needs, fedCheck }),
    ...createBinding({ rules, limited, ask: sending.federationGet }),
    drainOutbox,
    ...mediaPush,
    ...createMediaReceive(needs),
    ...createMediaPull(shared),
    ...createMediaSigning(needs.identity, needs.now),
    resolveBaseUrl: peers.resolveBaseUrl,
    /** The long-term keys of a homeserver, for packets that are sealed to it. */
    resolvePubkeys: keys.resolvePubkeys,
    /** The ports on which other homeservers are looked for, in order. */
    fedPorts: peers.fedPorts,
    /** How long another homeserver may be silent before senders of messages are told. */
    fedStaleMs: staleMs,
  };
}

export type Federation = ReturnType<typeof createFederation>;
