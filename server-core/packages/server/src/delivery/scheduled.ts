/** Sends what users left here to go out at a set time, or as soon as somebody comes online. */
import { createTurns, errorMessage, inParallel, joinedByName, within } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Envelope } from '@tarvesk/wire';
import type { Presence } from '../presence/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import { isJustRestored, type PeerWait, type ScheduledSend, type Store } from '../store/index.ts';
import type { Delivery } from './deliver.ts';

/** Each message is held in memory, with up to 64 envelopes. */
const SENDS = { places: 30, isLong: true };
/** Of its envelopes. A silent server takes seconds for each: one after the other they would keep the place for minutes. */
const AT_ONCE = 16;
/** Whoever writes to many silent servers waits for them alone. */
const QUESTIONS = { places: 200, isLong: true };
/** A pass does not wait longer for other servers to tell who is online. */
const PASS_MS = 10_000;
/** About a day: by then no full disk is the reason. */
const MAX_TRIES = 90;

interface ScheduledSendsOptions {
  store: Pick<
    Store,
    '_meta' | 'now' | 'nextScheduled' | 'dueSenders' | 'peerWaits' | 'bumpScheduled' | 'endScheduled'
  >;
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
  /** Gives those that are neither stored nor wait for another server. */
  async function deliverAll({ userId, envelopes }: ScheduledSend): Promise<Envelope[]> {
    const gone = new Set<string>();
    const left: Envelope[] = [];
    await inParallel(envelopes, AT_ONCE, async (stored) => {
      await turnOf([userId]);
      const envelope: Envelope = { ...stored, from: stored.from || userId };
      const { to, from, roomId, msgId } = envelope;
      if (gone.has(to)) return;
      try {
        // The sender may have been removed from the room since.
        if (roomId && rooms.mayPost(roomId, from, msgId, to) === false) return;
        const result = await delivery.deliver(envelope, true);
        if (!result.delivered && !result.queued && !result.gone) left.push(envelope);
        if (!result.gone || gone.has(to)) return;
        gone.add(to);
        delivery.dlvNotify(envelope, 'gone', result.gone);
      } catch (error) {
        log(`отложенная отправка: ${errorMessage(error)}`);
        left.push(envelope);
      }
    });
    return left;
  }

  /** Sent twice, a message is shown once: recipients know its id. False when the store took no note of the try. */
  async function send(record: ScheduledSend): Promise<boolean> {
    const { id, tries } = record;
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
    }
  }

  const sendInTurn = createTurns(SENDS);
  /** The users whose messages go out, one after the other, and who has come of those for whom they wait. */
  const sending = new Map<string, string[]>();
  /** Each message is read when its turn has come: it may have been cancelled, and all together may be heavy. */
  async function sendDue(userId: string, ...here: string[]): Promise<void> {
    const known = sending.get(userId);
    if (known) return void known.push(...here);
    sending.set(userId, here);
    const began = now();
    const sendNext = async (): Promise<boolean> => {
      await turnOf([userId]);
      const record = store.nextScheduled(userId, began, here);
      return record !== undefined && (await send(record));
    };
    try {
      while (await sendInTurn([userId], sendNext));
    } finally {
      sending.delete(userId);
    }
  }

  /**
   * A sender must not learn when somebody is here who hides it from him. Such a message goes out at once: it reaches the
   * peer at the same moment either way, for it waits at the peer's homeserver.
   */
  async function isOver({ userId, peer }: PeerWait): Promise<boolean> {
    return delivery.isBlockedBy(peer, userId) || (await peerOnline(peer).catch(() => false));
  }

  const inTurn = createTurns(QUESTIONS);
  const once = joinedByName<void>();
  /** An earlier pass may still work on it. */
  const sendIfOver = (wait: PeerWait): Promise<void> =>
    once(`${wait.userId} ${wait.peer}`, async () => {
      if (await inTurn([wait.userId], () => isOver(wait))) await sendDue(wait.userId, wait.peer);
    });

  return {
    async drainScheduled() {
      if (isJustRestored(store)) return;
      const due = store.dueSenders(now()).map((userId) => sendDue(userId));
      await within(PASS_MS, Promise.all([...due, ...store.peerWaits(now()).map(sendIfOver)]));
    },
  };
}

export type ScheduledSends = ReturnType<typeof createScheduledSends>;
