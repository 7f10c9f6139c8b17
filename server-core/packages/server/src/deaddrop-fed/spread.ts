/** Puts the copies of one blob on nodes, and learns from them whether its recipient has confirmed it. */

import { tryEach } from '@tarvesk/basics';
import { type Drop, msgIdOf, placement, powSolveInTurns, verifyAck } from '@tarvesk/network';
import type { NodeApi } from './node-api.ts';
import type { DropNode, NodeSet } from './nodes.ts';

export interface Spread {
  /** The nodes that surely hold the blob where its reader looks for it. */
  replicas: number;
  targets: number;
  msgId: string;
  /** Once no copy is on its way any more. What is placed later lies nowhere before this one. */
  settled: Promise<void>;
}

/** Once one node holds the blob, the others are not waited for longer. Their copies come all the same. */
const OTHERS_MS = 1000;
/** For all nodes together, when one after the other refuses. */
const ALL_MS = 30_000;
const POW_TRIES = 5_000_000;
/** What fits into one question to a node. */
const ASKED_AT_ONCE = 3000;
const NODES_AT_ONCE = 16;

interface SpreadingNeeds {
  api: Pick<NodeApi, 'put' | 'poll' | 'acked' | 'isSilent'>;
  set: Pick<NodeSet, 'current' | 'isSeed'>;
  copies: number;
  powBits: number;
}

/** How many succeed, as far as that is known soon after the first. */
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
  /** The order that all who know the same nodes agree on, but whoever was silent just now comes last. */
  function ranked(msgId: string, nodes: readonly DropNode[]): DropNode[] {
    const byId = new Map(nodes.map((node) => [node.relayId, node]));
    const order = placement(msgId, nodes, nodes.length).flatMap((relayId) => byId.get(relayId) ?? []);
    return order.sort((a, b) => Number(api.isSilent(a.endpoint)) - Number(api.isSilent(b.endpoint)));
  }

  /**
   * Another node may have copied the blob here first, under a mailbox of its own choice: "I have it already" counts only
   * when the right mailbox lists it, and "it was delivered" only under the reader's own signature.
   */
  async function put(endpoint: string, drop: Drop, reader?: string): Promise<boolean> {
    const answer = await api.put(endpoint, drop);
    if (answer === 'stored' || answer === 'refused') return answer === 'stored';
    if (answer === 'dup') {
      return (await api.poll(endpoint, drop.mailbox)).some(({ msgId }) => msgId === drop.msgId);
    }
    const ack = (await api.acked(endpoint, [drop.msgId])).get(drop.msgId);
    return reader !== undefined && ack?.pub === reader && verifyAck(reader, drop.msgId, ack.sig);
  }

  return {
    /** `reader` is the public key of whoever confirms the blob; nobody confirms what all may read. */
    async spread(
      letter: Pick<Drop, 'blob' | 'mailbox' | 'epoch' | 'expiry'>,
      reader?: string,
    ): Promise<Spread> {
      const msgId = msgIdOf(letter.blob);
      const order = ranked(msgId, await set.current());
      const pow =
        powBits > 0
          ? await powSolveInTurns(msgId, powBits, { limit: POW_TRIES, failure: 'pow-timeout' })
          : undefined;
      const drop = { ...letter, msgId, pow };
      const targets = order.slice(0, copies);
      // Whoever invents enough nodes gets all the others; the operator's own seeds he did not invent.
      const seed = order.find((node) => set.isSeed(node));
      const first = seed && !targets.includes(seed) ? [...targets, seed] : targets;
      const started = performance.now();
      // All at once: a node that gets the blob first could otherwise take it to the others before us.
      const puts = first.map(({ endpoint }) => put(endpoint, drop, reader));
      let replicas = await countSoon(puts);
      for (let at = copies; replicas === 0 && at < order.length; at += copies) {
        if (performance.now() - started > ALL_MS) break;
        const next = order.slice(at, at + copies).filter((node) => node !== seed);
        const more = next.map(({ endpoint }) => put(endpoint, drop, reader));
        puts.push(...more);
        replicas = await countSoon(more);
      }
      const settled = Promise.allSettled(puts).then(() => {});
      return { replicas, targets: targets.length, msgId, settled };
    },

    /** Which of these blobs their reader has confirmed. Nodes may hide it, but cannot invent it. */
    async confirmed(msgIds: readonly string[], reader: string): Promise<Set<string>> {
      const nodes = await set.current();
      const questions = new Map<DropNode, string[]>();
      for (const msgId of msgIds) {
        const order = ranked(msgId, nodes);
        const seed = order.find((node) => set.isSeed(node));
        for (const node of new Set([...order.slice(0, 2 * copies), ...(seed ? [seed] : [])])) {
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
        // A silent node says nothing; the question comes again.
      });
      return found;
    },
  };
}

export type Spreading = ReturnType<typeof createSpreading>;
