/** Sends scheduled messages: at their time, or when the recipient comes online. */
import { createTurns, errorMessage, inParallel, joinedByName, within } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Envelope } from '@tarvesk/wire';
import type { Presence } from '../presence/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import { isJustRestored, type PeerWait, type ScheduledSend, type Store } from '../store/index.ts';
import type { Delivery } from './deliver.ts';

/** How many messages are sent at the same time. Each is in memory with up to 64 envelopes. */
const SENDS = { places: 30, isLong: true };
/** How many envelopes of one message are sent at the same time. A silent homeserver takes seconds for each. */
const AT_ONCE = 16;
/**
 * How many questions to other homeservers may be open. Users take turns, so that nobody waits for silent homeservers to
 * which others write.
 */
const QUESTIONS = { places: 200, isLong: true };
/** How long a pass waits for other homeservers to say who is online. */
const PASS_MS = 10_000;
/** How often a message is tried, which takes about a day. A disk that was full for a moment has room again by then. */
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
  /** Sends all envelopes of a message. Gives those that were neither delivered nor queued for another homeserver. */
  async function deliverAll({ userId, envelopes }: ScheduledSend): Promise<Envelope[]> {
    const gone = new Set<string>();
    const left: Envelope[] = [];
    await inParallel(envelopes, AT_ONCE, async (stored) => {
      await turnOf([userId]);
      const envelope: Envelope = { ...stored, from: stored.from || userId };
      const { to, from, roomId, msgId } = envelope;
      if (gone.has(to)) return;
      try {
        // The sender may have left the room, or been removed, since the message was scheduled.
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

  /**
   * Sends a scheduled message. After a crash it may be sent twice, but recipients know its id and show it once. False
   * when the database fails, which ends this pass.
   */
  async function send(record: ScheduledSend): Promise<boolean> {
    const { id, tries } = record;
    try {
      if (!store.bumpScheduled(id)) return true;
      const left = await deliverAll(record);
      if (left.length > 0 && tries < MAX_TRIES) return true;
      store.endScheduled(id);
      // There is an envelope for each device, but the sender is told once for each recipient.
      const given = new Map(left.map((envelope) => [envelope.to, envelope]));
      for (const envelope of given.values()) delivery.dlvNotify(envelope, 'expired');
      return true;
    } catch (error) {
      log(`отложенная отправка: ${errorMessage(error)}`);
      return false;
    }
  }

  const sendInTurn = createTurns(SENDS);
  /** The users whose scheduled messages are being sent, each with the recipients who have come online since. */
  const sending = new Map<string, string[]>();
  /**
   * Sends a user's scheduled messages that are due. Each one is read just before it is sent, so that the sender can
   * cancel it until then.
   */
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
   * Whether a message that waits until its recipient is online may be sent. If the recipient has blocked the sender, it
   * is sent at once, and dropped: the sender must not see from the waiting messages when the recipient comes online.
   */
  async function isOver({ userId, peer }: PeerWait): Promise<boolean> {
    return delivery.isBlockedBy(peer, userId) || (await peerOnline(peer).catch(() => false));
  }

  const inTurn = createTurns(QUESTIONS);
  const once = joinedByName<void>();
  /** Asks whether the recipient is online, unless the question from an earlier pass is still open. */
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
