/** Asks senders to send messages again that can't be opened, a few times. */
import { createTurns, joinedByName, within } from '@tarvesk/basics';
import { attempt } from '../../util/attempt.ts';
import { isRecent } from '../../util/throttle.ts';
import { storedRows } from '../chats/history.ts';
import { isOut } from '../messages/send.ts';
import { ownerOf } from '../net/other-homes.ts';
import type { Client } from '../types/client.ts';
import type { SessionRepair } from './types.ts';

const WANT_MAX = 200;
/**
 * After this time a message is asked for again: the peer may not have been able to read the question, or its app may have
 * ended before it answered.
 */
const ASK_AGAIN_MS = 60_000;
const MAX_ASKS = 5;
/** How long a peer has to send the rest of what was asked for. It sends a hundred messages in 15 seconds. */
const ASK_FOR_REST_MS = 30_000;
const WORKERS = 6;
/** How long one round of questions waits for slow homeservers. Then the next round may begin. */
const ROUND_MS = 10_000;
/** After so many messages of a peer that still don't open, the others wait for the next time. */
const MAX_MISSES = 10;

/** When a lost message was last asked for, and how often. */
export interface Asked {
  readonly at: number;
  readonly times: number;
}

export const NOT_ASKED: Asked = { at: 0, times: 0 };

const isDue = ({ at }: Asked): boolean => !isRecent(at, ASK_AGAIN_MS);

export function lostMessages(c: Client) {
  const once = joinedByName<boolean>();
  const asking = joinedByName<unknown>();
  const turns = createTurns({ places: WORKERS });

  const lostOf = (peer: string): Map<string, Asked> => c._lost.get(peer) ?? new Map();

  async function greet(peer: string, want: readonly string[]): Promise<boolean> {
    const greeting = { t: 'hs', ...(want.length > 0 && { want }) } as const;
    return isOut(await c.messages.sendObject(peer, greeting));
  }

  function noteAsked(ids: Map<string, Asked>, want: readonly string[]): void {
    for (const msgId of want) {
      const last = ids.get(msgId);
      // Several questions for the same message that were on their way together count as one.
      if (!last || !isDue(last)) continue;
      const times = last.times + 1;
      if (times >= MAX_ASKS) ids.delete(msgId);
      else ids.set(msgId, { at: Date.now(), times });
    }
  }

  const isAnswering = (peer: string): boolean =>
    [...lostOf(peer).values()].some(({ at }) => isRecent(at, ASK_FOR_REST_MS));

  /** Reads a peer's lost messages again from the history. Their keys may have come since, and the peer may be away. */
  async function readAgain(peer: string): Promise<void> {
    if (!c.ek.peers[peer]) return;
    let misses = 0;
    for (const msgId of c.repair.takeLost(peer)) {
      const around = { around: msgId, lb: 1, la: 1 };
      const rows = await turns(ownerOf(peer), () => storedRows(c, 0, around));
      const row = rows.find(({ envelope: { from, ek, msgId: id }, at }) => {
        const isMeant = from === peer && id === msgId;
        return isMeant && ek && c.epoch.peerKey(peer, ek.id, null, at ?? undefined);
      });
      const isRead = row && !c.delivery.takeRow(row, { inOrder: false }).error;
      if (isRead) continue;
      const ids = lostOf(peer);
      const asked = ids.get(msgId);
      // The message goes to the end of the list, so that the others are tried first the next time.
      if (asked && ids.delete(msgId)) ids.set(msgId, asked);
      if (++misses === MAX_MISSES) return;
    }
  }

  /**
   * Tries to read the peer's lost messages without asking for them. False while the peer's devices can't be looked up: then a
   * message that is sent again could not be read either.
   */
  async function readFirst(peer: string): Promise<boolean> {
    const lookUp = async () => void (await c.deviceList(peer));
    await attempt(() => c.devices.lookUp(peer, 'devices', lookUp));
    if (c.devices.learnt(peer).devices?.isUnknown) return false;
    c.epoch.retryParked(peer);
    await attempt(() => readAgain(peer));
    return true;
  }

  return {
    async ask(peer, mayStart = c.userId < peer) {
      if (c._lost.has(peer) && !isAnswering(peer) && !(await once(peer, () => readFirst(peer)))) return;
      const want = c.repair.takeLost(peer);
      const send = () => (mayStart ? greet(peer, want) : c.repair.requestRekey(peer, want));
      const isSent = await c.net.askHomeOf(peer, send);
      if (isSent) noteAsked(lostOf(peer), want);
    },

    noteLost(peer, msgId) {
      if (peer === c.userId) return;
      const ids = lostOf(peer);
      c._lost.set(peer, ids.set(msgId, ids.get(msgId) ?? NOT_ASKED));
      c.duties.doSoon('lostMessages');
    },

    takeLost(peer) {
      const ids = lostOf(peer);
      const envelopeOf = (msgId: string) => ({ msgId, from: peer });
      // A message stays in the list until the host has stored it. If the app ended before that, the message would be lost
      // again.
      for (const msgId of ids.keys())
        if (c.seen.has(c.envelopes.seenKey(envelopeOf(msgId)) ?? '')) ids.delete(msgId);
      if (ids.size === 0) c._lost.delete(peer);
      const unseen = [...ids].filter(([msgId]) => !c.envelopes.isSeen(envelopeOf(msgId)));
      // Messages that were asked for less often come first, and among them the newest.
      const due = unseen.filter(([, asked]) => isDue(asked)).sort(([, a], [, b]) => b.times - a.times);
      return due.slice(-WANT_MAX).map(([msgId]) => msgId);
    },

    async askForLost() {
      // The backlog that is being read may still bring lost messages.
      const peers = c.delivery.isCaughtUp === false ? [] : [...c._lost.keys()];
      const due = peers.filter((peer) => !isAnswering(peer) && c.repair.takeLost(peer).length > 0);
      const asked = due.map((peer) => asking(peer, () => attempt(() => c.repair.ask(peer))));
      await within(ROUND_MS, Promise.all(asked));
      const left = [...c._lost.values()].flatMap((ids) => [...ids.values()]);
      return left.reduce((questions, { times }) => questions + MAX_ASKS - times, 0);
    },
  } satisfies Partial<SessionRepair>;
}
