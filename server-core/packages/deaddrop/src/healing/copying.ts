/** Brings copies of packets to the nodes that lack them. */
import { type BoundedMap, inParallel } from '@tarvesk/basics';
import { powSolveInTurns, putRequest } from '@tarvesk/network';
import { PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { Store } from '../store/store.ts';

interface PutAnswer {
  ok?: unknown;
  reason?: unknown;
}

/** Each node gets one packet after another: what it takes in at a time is limited, and so is our memory. */
const NODES_AT_ONCE = 4;
/** For a large packet on a slow line, beside the usual time of an answer. */
const SLOWEST_BYTES_A_MS = 128;
/** The rest follows in the next round, after a look at what has changed: a slow node holds up no other for longer. */
const SENDING_MS = 60_000;
/** After these, nothing that follows would be taken either. */
const FULL = new Set<unknown>(['store-full', 'too-large']);
/** A second of work or two. Who asks for more for each packet gets none. */
const MOST_POW_BITS = 20;

/**
 * `copies` are packets, and `paid` the last one for which work was done, by the address of a node. Gives how many arrived. A node that does not answer in time gets nothing more.
 */
export async function sendCopies(
  store: Store,
  peers: PeerClient,
  copies: ReadonlyMap<string, readonly string[]>,
  timeoutMs: number,
  paid: BoundedMap<string, string>,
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
    // A packet that is too large for the node or its line must not hold up the others, round after round.
    for (const msgId of msgIds.toSorted((a, b) => sizeOf(a) - sizeOf(b))) {
      if (performance.now() - began > SENDING_MS) return;
      let answer = await put(endpoint, msgId, powBits);
      if (answer?.reason === 'pow' && powBits === 0) {
        // Work for nothing: it would cost us all our time, and the node none.
        if (msgIds.includes(paid.get(endpoint) ?? '')) return;
        powBits = await powBitsOf(endpoint);
        answer = await put(endpoint, msgId, powBits);
      }
      if (powBits > 0) paid.set(endpoint, msgId);
      if (answer?.reason === 'pow') return;
      if (answer?.ok === true) arrived++;
      else if (FULL.has(answer?.reason)) return;
    }
  }

  await inParallel([...copies], NODES_AT_ONCE, ([endpoint, msgIds]) =>
    sendTo(endpoint, msgIds).catch(() => {
      // The next round asks it again.
    }),
  );
  return arrived;
}
