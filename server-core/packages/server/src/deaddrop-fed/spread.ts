/** Puts the copies of one blob on nodes, and learns from them whether its recipient has confirmed it. */

import { tryEach } from '@tarvesk/basics';
import { type Drop, msgIdOf, placement, powSolveInTurns, verifyAck } from '@tarvesk/network';
import type { NodeApi } from './node-api.ts';
import type { DropNode, NodeSet } from './nodes.ts';

export interface Spread {
  /** How many nodes have taken the blob. */
  replicas: number;
  targets: number;
  msgId: string;
  /**
   * Resolves once no copy of the blob is on its way any more. A blob that is sent after that can't overtake this one.
   */
  settled: Promise<void>;
}

/** How long the sender waits for other nodes once one has taken the blob. Copies to slower nodes still go on. */
const OTHERS_MS = 1000;
const POW_TRIES = 5_000_000;
/** How many blobs one question to a node may name. */
const ASKED_AT_ONCE = 3000;
const NODES_AT_ONCE = 16;

interface SpreadingNeeds {
  api: Pick<NodeApi, 'put' | 'acked'>;
  set: Pick<NodeSet, 'current'>;
  copies: number;
  powBits: number;
}

/** Counts the nodes that have taken the blob. After the first one it waits only a moment for the others. */
function countSoon(works: readonly Promise<boolean>[]): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>();
  let [done, successes] = [0, 0];
  const ended = (isSuccess: boolean): void => {
    done++;
    if (isSuccess && ++successes === 1) setTimeout(() => resolve(successes), OTHERS_MS).unref();
    if (done === works.length) resolve(successes);
  };
  for (const work of works) {
    void work.then(ended, () => ended(false));
  }
  if (works.length === 0) resolve(0);
  return promise;
}

export function createSpreading({ api, set, copies, powBits }: SpreadingNeeds) {
  function placed(msgId: string, nodes: readonly DropNode[], count: number): DropNode[] {
    const byId = new Map(nodes.map((node) => [node.relayId, node]));
    return placement(msgId, nodes, count).flatMap((relayId) => byId.get(relayId) ?? []);
  }

  return {
    /** Puts copies of a blob on the nodes that `placement` chooses for it. */
    async spread(letter: Pick<Drop, 'blob' | 'mailbox' | 'epoch' | 'expiry'>): Promise<Spread> {
      const msgId = msgIdOf(letter.blob);
      const targets = placed(msgId, await set.current(), copies);
      const pow =
        powBits > 0
          ? await powSolveInTurns(msgId, powBits, { limit: POW_TRIES, failure: 'pow-timeout' })
          : undefined;
      const drop = { ...letter, msgId, pow };
      const puts = targets.map(({ endpoint }) => api.put(endpoint, drop));
      const replicas = await countSoon(puts);
      const settled = Promise.allSettled(puts).then(() => {});
      return { replicas, targets: targets.length, msgId, settled };
    },

    /**
     * Which of these blobs the recipient has confirmed. A confirmation is signed: nodes can hide one, but not invent
     * one.
     */
    async confirmed(msgIds: readonly string[], reader: string): Promise<Set<string>> {
      const nodes = await set.current();
      const questions = new Map<DropNode, string[]>();
      for (const msgId of msgIds) {
        // Since the blob was placed, new nodes may have taken the first places in its order. So twice as many nodes are
        // asked.
        for (const node of placed(msgId, nodes, 2 * copies)) {
          const asked = questions.get(node);
          if (asked) asked.push(msgId);
          else questions.set(node, [msgId]);
        }
      }
      const found = new Set<string>();
      await tryEach([...questions], NODES_AT_ONCE, async ([{ endpoint }, asked]) => {
        const acks = await api.acked(endpoint, asked.slice(0, ASKED_AT_ONCE));
        for (const msgId of asked) {
          const ack = found.has(msgId) ? undefined : acks.get(msgId);
          if (ack?.pub === reader && verifyAck(reader, msgId, ack.sig)) found.add(msgId);
        }
      }).catch(() => {
        // A silent node is asked again the next time.
      });
      return found;
    },
  };
}

export type Spreading = ReturnType<typeof createSpreading>;
