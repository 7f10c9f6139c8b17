/** Sends what users left here to go out at a set time, or as soon as somebody comes online. */
import { createShares, errorMessage, within } from '@tarvesk/basics';
import type { Envelope } from '@tarvesk/wire';
import type { Presence } from '../presence/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { PeerWait, ScheduledSend, Store } from '../store/index.ts';
import type { Delivery } from './deliver.ts';

/** Each record may hold 64 envelopes. */
const PAGE = 10;
/** Whoever writes to many silent servers waits for them alone. */
const QUESTIONS = { perOwner: 5, total: 200, maxWaiting: Number.POSITIVE_INFINITY };
/** A pass does not wait longer for other servers to tell who is online. */
const PASS_MS = 10_000;
/** About a day of passes: by then no full disk is the reason. */
const MAX_TRIES = 4000;

interface ScheduledSendsOptions {
  store: Pick<Store, 'dueScheduled' | 'peerWaits' | 'bumpScheduled' | 'endScheduled'>;
  delivery: Pick<Delivery, 'deliver' | 'dlvNotify' | 'isBlockedBy'>;
  peerOnline: Presence['peerOnline'];
  rooms: Pick<RoomDispatcher, 'mayPost'>;
  log: (line: string) => void;
  now: () => number;
}

export function createScheduledSends({
  store,
  delivery,
  peerOnline,
  rooms,
  log,
  now,
}: ScheduledSendsOptions) {
  const underway = new Set<string>();

  /** Gives those that are neither stored nor wait for another server. */
  async function deliverAll({ userId, envelopes }: ScheduledSend): Promise<Envelope[]> {
    const gone = new Set<string>();
    const left: Envelope[] = [];
    for (const stored of envelopes) {
      const envelope: Envelope = { ...stored, from: stored.from || userId };
      const { to, from, roomId } = envelope;
      if (gone.has(to)) continue;
      try {
        // The sender may have been removed from the room since.
        if (roomId && rooms.mayPost(roomId, from) === false) continue;
        const result = await delivery.deliver(envelope, true);
        if (!result.delivered && !result.queued && !result.gone) left.push(envelope);
        if (!result.gone) continue;
        gone.add(to);
        delivery.dlvNotify(envelope, 'gone', result.gone);
      } catch (error) {
        log(`отложенная отправка: ${errorMessage(error)}`);
        left.push(envelope);
      }
    }
    return left;
  }

  /** Sent twice, a message is shown once: recipients know its id. False when the store took no note of the try. */
  async function send(record: ScheduledSend): Promise<boolean> {
    const { id, tries } = record;
    if (underway.has(id)) return false;
    underway.add(id);
    try {
      if (!store.bumpScheduled(id)) return true;
      const left = await deliverAll(record);
      if (left.length > 0 && tries < MAX_TRIES) return true;
      store.endScheduled(id);
      // One for each device, and each message is told of once.
      const given = new Map(left.map((envelope) => [envelope.to, envelope]));
      for (const envelope of given.values()) delivery.dlvNotify(envelope, 'expired');
      return true;
    } catch (error) {
      log(`отложенная отправка: ${errorMessage(error)}`);
      return false;
    } finally {
      underway.delete(id);
    }
  }

  async function sendDue(over: readonly PeerWait[]): Promise<void> {
    const began = now();
    for (;;) {
      let taken = 0;
      for (const record of store.dueScheduled(began, PAGE, over)) if (await send(record)) taken++;
      if (taken === 0) return;
    }
  }

  /**
   * A sender must not learn when somebody is here who hides it from him. Such a message goes out at once: it reaches the
   * peer at the same moment either way, for it waits at the peer's homeserver.
   */
  async function isOver({ userId, peer }: PeerWait): Promise<boolean> {
    return delivery.isBlockedBy(peer, userId) || (await peerOnline(peer).catch(() => false));
  }

  const inTurn = createShares(QUESTIONS);
  const asking = new Set<string>();
  async function sendIfOver(wait: PeerWait): Promise<void> {
    const name = `${wait.userId} ${wait.peer}`;
    if (asking.has(name)) return;
    asking.add(name);
    try {
      if (await inTurn(wait.userId, () => isOver(wait))) await sendDue([wait]);
    } finally {
      asking.delete(name);
    }
  }

  return {
    /** What has reached its time does not wait for the answers of other servers. */
    async drainScheduled() {
      await sendDue([]);
      await within(PASS_MS, Promise.all(store.peerWaits(now()).map(sendIfOver)));
    },
  };
}

export type ScheduledSends = ReturnType<typeof createScheduledSends>;
