/** Sends what users left here to go out at a set time, or as soon as somebody comes online. */
import { errorMessage } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import type { Presence } from '../presence/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { PeerWait, ScheduledSend, Store } from '../store/index.ts';
import { within } from '../within.ts';
import type { Delivery, ScheduledSends } from './types.ts';

/** Each record may hold 64 envelopes. */
const PAGE = 10;
const QUESTIONS_AT_ONCE = 20;
/** A pass does not wait longer for other servers to tell who is online. */
const PASS_MS = 10_000;

interface ScheduledSendsOptions {
  store: Pick<Store, 'dueScheduled' | 'peerWaits' | 'bumpScheduled' | 'delScheduled'>;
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
}: ScheduledSendsOptions): ScheduledSends {
  async function deliverAll({ userId, envelopes }: ScheduledSend): Promise<void> {
    const gone = new Set<string>();
    for (const stored of envelopes) {
      const envelope: Envelope = { ...stored, from: stored.from || userId };
      const { to, from, roomId } = envelope;
      if (gone.has(to)) continue;
      try {
        // The sender may have been removed from the room since.
        if (roomId && rooms.mayPost(roomId, from) === false) continue;
        const result = await delivery.deliver(envelope);
        if (!result.gone) continue;
        gone.add(to);
        delivery.dlvNotify(envelope, 'gone', result.gone);
      } catch (error) {
        log(`отложенная отправка: ${errorMessage(error)}`);
      }
    }
  }

  /** False when the record could not be taken out of the store. */
  async function send(record: ScheduledSend): Promise<boolean> {
    try {
      store.bumpScheduled(record.id);
      // Removed first: sending twice is worse than not sending, and the owner sees that it has left the list.
      if (!store.delScheduled(record.id, record.userId)) return true;
    } catch (error) {
      log(`отложенная отправка: ${errorMessage(error)}`);
      return false;
    }
    await deliverAll(record);
    return true;
  }

  async function sendDue(over: readonly PeerWait[]): Promise<void> {
    for (;;) {
      let taken = 0;
      for (const record of store.dueScheduled(now(), PAGE, over)) if (await send(record)) taken++;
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

  async function sendToOnline(): Promise<void> {
    const waits = store.peerWaits(now());
    const over: PeerWait[] = [];
    for (let at = 0; at < waits.length; at += QUESTIONS_AT_ONCE) {
      const asked = waits.slice(at, at + QUESTIONS_AT_ONCE);
      const answers = await Promise.all(asked.map(isOver));
      over.push(...asked.filter((_, index) => answers[index]));
    }
    if (over.length > 0) await sendDue(over);
  }

  let asking: Promise<void> | undefined;

  return {
    /** What has reached its time does not wait for the answers of other servers. */
    async drainScheduled() {
      await sendDue([]);
      asking ??= sendToOnline().finally(() => {
        asking = undefined;
      });
      await within(PASS_MS, asking);
    },
  };
}
