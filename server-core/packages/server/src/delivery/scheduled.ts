/** Sends what users left here to go out at a set time, or as soon as somebody comes online. */
import { errorMessage } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import type { Presence } from '../presence/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { ScheduledSend, Store } from '../store/index.ts';
import { within } from '../within.ts';
import type { Delivery, ScheduledSends } from './types.ts';

/** Each record may hold 64 envelopes. */
const PAGE = 10;
const QUESTIONS_AT_ONCE = 20;
/** A pass does not wait longer for other servers to tell who is online. */
const PASS_MS = 10_000;

interface ScheduledSendsOptions {
  store: Pick<Store, 'dueScheduled' | 'awaitedPeers' | 'bumpScheduled' | 'delScheduled'>;
  delivery: Pick<Delivery, 'deliver' | 'dlvNotify'>;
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

  async function sendDue(onlinePeers: readonly string[]): Promise<void> {
    for (;;) {
      let taken = 0;
      for (const record of store.dueScheduled(now(), PAGE, onlinePeers)) if (await send(record)) taken++;
      if (taken === 0) return;
    }
  }

  async function awaitedPeersOnline(): Promise<string[]> {
    const peers = store.awaitedPeers(now());
    const online: string[] = [];
    for (let at = 0; at < peers.length; at += QUESTIONS_AT_ONCE) {
      const asked = peers.slice(at, at + QUESTIONS_AT_ONCE);
      const answers = await Promise.all(asked.map((peer) => peerOnline(peer).catch(() => false)));
      online.push(...asked.filter((_, index) => answers[index]));
    }
    return online;
  }

  async function sendToOnline(): Promise<void> {
    const onlinePeers = await awaitedPeersOnline();
    if (onlinePeers.length > 0) await sendDue(onlinePeers);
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
