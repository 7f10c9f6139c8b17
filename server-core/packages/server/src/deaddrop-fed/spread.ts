/** Puts the copies of one blob on nodes, and learns from them whether its recipient has confirmed it. */

import { tryEach } from '@tarvesk/basics';
import { type Drop, msgIdOf, placement, powSolveInTurns, verifyAck } from '@tarvesk/network';
import type { NodeApi } from './node-api.ts';
import type { DropNode, NodeSet } from './nodes.ts';

export interface Spread {
  /** How many nodes surely have the blob in the recipient's mailbox. */
  replicas: number;
  targets: number;
  msgId: string;
  /** Resolves once no copy is on its way any more. A blob that is placed after that can't overtake this one. */
  settled: Promise<void>;
}

/** How long the sender waits for more nodes once one has the blob. Their copies arrive all the same. */
const OTHERS_MS = 1000;
/** The time limit for all nodes together, when one after the other refuses. */
const ALL_MS = 30_000;
const POW_TRIES = 5_000_000;
/** The most blobs in one question to a node. */
const ASKED_AT_ONCE = 3000;
const NODES_AT_ONCE = 16;

interface SpreadingNeeds {
  api: Pick<NodeApi, 'put' | 'poll' | 'acked' | 'isSilent'>;
  set: Pick<NodeSet, 'current' | 'isSeed'>;
  copies: number;
  powBits: number;
}

/** Counts the successes. It waits for the others only a moment after the first. */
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
  /** The nodes in the order that `placement` gives for the blob, but those that were silent just now come last. */
  function ranked(msgId: string, nodes: readonly DropNode[]): DropNode[] {
    const byId = new Map(nodes.map((node) => [node.relayId, node]));
    const order = placement(msgId, nodes, nodes.length).flatMap((relayId) => byId.get(relayId) ?? []);
    return order.sort((a, b) => Number(api.isSilent(a.endpoint)) - Number(api.isSilent(b.endpoint)));
  }

  /**
   * Puts the blob on a node. Another node may have copied it there before, into a wrong mailbox: "I have it already"
   * counts only when the right mailbox lists it, and "it was delivered" only with the recipient's own signature.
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
    /** Puts copies of a blob on nodes. `reader` is the recipient's public key; absent when everybody may read it. */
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
      // One copy goes to a node that the operator has set: a stranger may have invented all others.
      const seed = order.find((node) => set.isSeed(node));
      const first = seed && !targets.includes(seed) ? [...targets, seed] : targets;
      const started = performance.now();
      // All nodes get the blob at once. Else the first one could copy it to the others before, into a wrong mailbox.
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

    /** Which of these blobs the recipient has confirmed. Nodes can hide his signed confirmation, but not invent one. */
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
        // A silent node is asked again the next time.
      });
      return found;
    },
  };
}

export type Spreading = ReturnType<typeof createSpreading>;
