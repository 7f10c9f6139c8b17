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
/** The slowest line for which a large packet gets enough time, in bytes per millisecond. */
const SLOWEST_BYTES_A_MS = 128;
/** How long one node gets packets in a round. The rest waits for the next: a slow node must not hold up the others. */
const SENDING_MS = 60_000;
/** A node that refuses a packet for one of these reasons would refuse all larger ones as well. */
const FULL = new Set<unknown>(['store-full', 'too-large']);
/** The most proof of work that is done for a node, in bits. It takes a second or two. */
const MOST_POW_BITS = 20;

/**
 * Sends each node, by its address, the packets in `copies`, and returns how many arrived. A node that doesn't answer in
 * time gets nothing more.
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
    // Small packets go first: one that is too large for the node or its line would hold up the others in every round.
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
