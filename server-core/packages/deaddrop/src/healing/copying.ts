/** Brings copies of packets to the nodes that lack them. */
import { inParallel } from '@tarvesk/basics';
import { powSolveInTurns } from '@tarvesk/network';
import { PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { LiveNode } from '../records/registry.ts';
import type { Store } from '../store/store.ts';

export interface Copy {
  msgId: string;
  to: LiveNode;
}

/** Each holds its packet in memory. */
const AT_ONCE = 4;
/** A second of work or two. Who asks for more for each packet gets none. */
const MOST_POW_BITS = 20;

/** How many arrived. A node that does not answer in time gets nothing more. */
export async function sendCopies(
  store: Store,
  peers: PeerClient,
  copies: readonly Copy[],
  timeoutMs: number,
): Promise<number> {
  const silent = new Set<string>();
  const powBits = new Map<string, number>();
  let arrived = 0;

  async function put(endpoint: string, msgId: string): Promise<{ ok?: unknown; reason?: unknown } | null> {
    const meta = store.meta.get(msgId);
    const blob = meta && (await store.get(msgId));
    if (!blob) return null;
    const bits = powBits.get(endpoint) ?? 0;
    const answer = await peers.askJson({
      endpoint,
      path: '/dd/put',
      method: 'PUT',
      headers: {
        'content-type': 'application/octet-stream',
        'x-dd-msgid': msgId,
        'x-dd-mailbox': meta.mailbox,
        'x-dd-epoch': String(meta.epoch),
        'x-dd-expiry': String(meta.expiry),
        ...(bits > 0 && { 'x-dd-pow': await powSolveInTurns(msgId, bits) }),
      },
      body: blob,
      timeoutMs,
      maxBytes: PEER_ANSWER.health,
    });
    return answer as { ok?: unknown; reason?: unknown } | null;
  }

  async function learnPowBits(endpoint: string): Promise<void> {
    const path = '/dd/health';
    const health = await peers.askJson({ endpoint, path, timeoutMs, maxBytes: PEER_ANSWER.health });
    const bits = Number((health as { powBits?: unknown } | null)?.powBits);
    if (!(bits > 0 && bits <= MOST_POW_BITS)) throw new Error('proof of work');
    powBits.set(endpoint, bits);
  }

  await inParallel(copies, AT_ONCE, async ({ msgId, to: { endpoint } }) => {
    if (silent.has(endpoint)) return;
    try {
      let answer = await put(endpoint, msgId);
      if (answer?.reason === 'pow' && !powBits.has(endpoint)) {
        await learnPowBits(endpoint);
        answer = await put(endpoint, msgId);
      }
      if (answer?.ok === true) arrived++;
    } catch {
      silent.add(endpoint);
    }
  });
  return arrived;
}
