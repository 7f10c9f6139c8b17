/** Sends copies of packets to the nodes that lack them. */
import { inParallel } from '@tarvesk/basics';
import { powSolveInTurns, putRequest } from '@tarvesk/network';
import { PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { Store } from '../store/store.ts';

interface PutAnswer {
  ok?: unknown;
  reason?: unknown;
}

/** How many nodes receive packets at once. Each gets one packet after another, which saves memory on both sides. */
const NODES_AT_ONCE = 4;
/** The slowest line, in bytes per millisecond, over which a large packet still arrives in time. */
const SLOWEST_BYTES_A_MS = 128;
/**
 * How long one node gets packets in a round. A slow node gets the rest later, so that it doesn't hold up the others.
 */
const SENDING_MS = 60_000;
/** Reasons for which a node would refuse all larger packets, too. */
const FULL = new Set<unknown>(['store-full', 'too-large']);
/** The hardest proof of work that is done for a node, in bits. It takes a second or two. */
const MOST_POW_BITS = 20;

/**
 * Sends packets to the nodes that lack them: `copies` has their ids for each node's address. Returns how many arrived.
 * A node that doesn't answer in time gets no more in this round.
 */
export async function sendCopies(
  store: Store,
  peers: PeerClient,
  copies: ReadonlyMap<string, readonly string[]>,
  timeoutMs: number,
): Promise<number> {
  let arrived = 0;

  async function put(endpoint: string, msgId: string, powBits: number): Promise<PutAnswer | null> {
    const meta = store.meta.get(msgId);
    const blob = meta && (await store.get(msgId));
    if (!blob) return null;
    const pow = powBits > 0 ? await powSolveInTurns(msgId, powBits) : undefined;
    return (await peers.askJson({
      endpoint,
      ...putRequest({ ...meta, msgId, pow, blob }),
      timeoutMs: timeoutMs + blob.length / SLOWEST_BYTES_A_MS,
      maxBytes: PEER_ANSWER.health,
    })) as PutAnswer | null;
  }

  async function powBitsOf(endpoint: string): Promise<number> {
    const path = '/dd/health';
    const health = await peers.askJson({ endpoint, path, timeoutMs, maxBytes: PEER_ANSWER.health });
    const bits = Number((health as { powBits?: unknown } | null)?.powBits);
    if (bits > 0 && bits <= MOST_POW_BITS) return bits;
    throw new Error('proof of work');
  }

  async function sendTo(endpoint: string, msgIds: readonly string[]): Promise<void> {
    const began = performance.now();
    let powBits = 0;
    const sizeOf = (msgId: string) => store.meta.get(msgId)?.size ?? 0;
    // Small packets go first. A large one may fail in every round, and the packets behind it would never be sent.
    for (const msgId of msgIds.toSorted((a, b) => sizeOf(a) - sizeOf(b))) {
      if (performance.now() - began > SENDING_MS) return;
      let answer = await put(endpoint, msgId, powBits);
      if (answer?.reason === 'pow' && powBits === 0) {
        powBits = await powBitsOf(endpoint);
        answer = await put(endpoint, msgId, powBits);
      }
      if (answer?.reason === 'pow') return;
      if (answer?.ok === true) arrived++;
      else if (FULL.has(answer?.reason)) return;
    }
  }

  await inParallel([...copies], NODES_AT_ONCE, ([endpoint, msgIds]) =>
    sendTo(endpoint, msgIds).catch(() => {
      // The next round tries this node again.
    }),
  );
  return arrived;
}
