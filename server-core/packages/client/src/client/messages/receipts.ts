/** Tells senders that their direct messages have been received and, in batches, which of them the user has read. */
import { BoundedMap, inParallel } from '@tarvesk/basics';
import { CLIENT, type Fields } from '@tarvesk/wire';
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Messages, MessagesMembers } from './types.ts';

const PATH = `${CLIENT}receipt`;
const READ_DELAY_MS = 300;
const READ_BATCH = 200;
const MAX_REMEMBERED = 5000;
const RECEIVED_CHUNK = 400;
/** So many senders are told at once. After a night there are many, and the user's own texts need the line as well. */
const TOLD_AT_ONCE = 4;

interface ReadQueue {
  readonly ids: string[];
  readonly timer: ReturnType<typeof alarm>;
  /** The homeserver's answer; null when there was none. */
  readonly sent: Promise<Fields | null>;
  readonly settle: (reply: Fields | null) => void;
}

/** The entry for a key, which is made at the first call. */
function entryOf<T>(map: Map<string, T>, key: string, make: () => T): T {
  const entry = map.get(key) ?? make();
  map.set(key, entry);
  return entry;
}

function newQueue(): ReadQueue {
  const { promise: sent, resolve: settle } = Promise.withResolvers<Fields | null>();
  return { ids: [], timer: alarm(), sent, settle };
}

export function receipts(c: Client) {
  /** By peer, the ids of messages for which the peer has got a "read" receipt. */
  const reported = new Map<string, BoundedMap<string, true>>();
  const reads = new Map<string, ReadQueue>();
  /** Senders to whom a receipt is on its way. Messages that come from them meanwhile go into the next one. */
  const beingTold = new Set<string>();

  const bodyOf = (to: string, msgIds: readonly string[], status: 'received' | 'read') => ({
    to,
    msgIds,
    status,
    ...(c.deviceId && { dev: c.deviceId }),
  });
  const post = (...receipt: Parameters<typeof bodyOf>): Promise<Fields> => c._post(PATH, bodyOf(...receipt));

  // No receipts are sent while the inbox is read: one for each old text would take all of a browser's connections.
  const isCatchingUp = (): boolean => c.delivery.isCaughtUp === false || c._cursorFrozen;

  function noteTold(from: string, msgIds: readonly string[]): void {
    const told = new Set(msgIds);
    const left = c.untold.get(from)?.filter((msgId) => !told.has(msgId)) ?? [];
    if (left.length > 0) c.untold.set(from, left);
    else c.untold.delete(from);
  }

  async function tellReceived(from: string): Promise<void> {
    const msgIds = c.untold.get(from)?.slice(0, RECEIVED_CHUNK);
    if (!msgIds || beingTold.has(from)) return;
    beingTold.add(from);
    try {
      await post(from, msgIds, 'received');
    } catch (error) {
      // The ids stay in the list, and go with the next receipt.
      if (c.net.mayPassLater(error)) return;
    } finally {
      beingTold.delete(from);
    }
    noteTold(from, msgIds);
    await tellReceived(from);
  }

  async function sendReads(peerId: string): Promise<void> {
    const batch = reads.get(peerId);
    if (!batch) return;
    reads.delete(peerId);
    batch.timer.stop();
    // A message that was read needs no "received" receipt any more.
    noteTold(peerId, batch.ids);
    try {
      batch.settle(await post(peerId, batch.ids, 'read'));
    } catch (error) {
      // The outbox repeats the receipt. The host won't, if the user never opens these messages again.
      if (c.net.mayPassLater(error))
        await c.net.outbox.add({ path: PATH, body: bodyOf(peerId, batch.ids, 'read') });
      else for (const msgId of batch.ids) reported.get(peerId)?.delete(msgId);
      batch.settle(null);
    }
  }

  return {
    async sendReceipt(to, msgIds, status) {
      try {
        return await post(to, msgIds, status);
      } catch {
        // A lost receipt does little harm: the message itself is safe.
        return null;
      }
    },

    async markRead(peerId, msgIds, { now = false } = {}) {
      if (!peerId || !msgIds?.length) return null;
      const sent = entryOf(reported, peerId, () => new BoundedMap({ max: MAX_REMEMBERED }));
      const fresh = [...new Set(msgIds)].filter((msgId) => msgId && !sent.has(msgId));
      if (fresh.length === 0) return null;
      for (const msgId of fresh) sent.set(msgId, true);

      const queue = entryOf(reads, peerId, newQueue);
      queue.ids.push(...fresh);
      if (now || queue.ids.length >= READ_BATCH) void sendReads(peerId);
      else queue.timer.set(READ_DELAY_MS, () => sendReads(peerId));
      return queue.sent;
    },

    async flushReads() {
      for (const peerId of [...reads.keys()]) await sendReads(peerId);
    },

    messages: {
      confirm(event) {
        if (event.error || event.roomId || !event.msgId || !event.from) return;
        if (event.from === c.userId) return;
        // For messages from before this login, another own device has sent the receipt long ago.
        if (c.delivery.position.isOlderThanLogin(event.seq ?? 0)) return;
        // Only texts and voice messages are confirmed here. The host confirms other attachments, once the own
        // homeserver has the file.
        const isVoice = event.kind === 'attachment' && event.attachment.voice;
        if (event.kind !== 'text' && !isVoice) return;
        const due = entryOf(c.untold, event.from, () => []);
        if (due.push(event.msgId) > MAX_REMEMBERED) due.shift();
        if (!isCatchingUp()) void tellReceived(event.from);
      },

      flushConfirmations() {
        void inParallel([...c.untold.keys()], TOLD_AT_ONCE, tellReceived);
      },
    },
  } satisfies Partial<MessagesMembers> & { messages: Partial<Messages> };
}
