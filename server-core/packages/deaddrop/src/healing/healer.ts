/**
 * Keeps each packet on the nodes that placement names for it, as nodes come and go. Everybody decides from the same
 * members, so nobody coordinates.
 */
import { joined } from '@tarvesk/basics';
import { DEFAULT_COPIES, placement } from '@tarvesk/network';
import { type PeerClient, runPaced } from '@tarvesk/platform';
import type { LiveNode, Registry } from '../records/registry.ts';
import type { Store } from '../store/store.ts';
import { sendCopies } from './copying.ts';
import { type Answers, askHolders } from './holders.ts';
import { verdictOn } from './verdict.ts';

export interface HealerNeeds {
  store: Store;
  registry: Pick<Registry, 'nodes'>;
  nodeId: string;
  peers: PeerClient;
}

export interface HealResult {
  /** Packets held when the round began. */
  checked: number;
  backfilled: number;
  droppedAck: number;
  droppedSurplus: number;
}

export interface Healer {
  /** Looks at every packet. */
  healOnce(): Promise<HealResult>;
  /** For regular rounds: packets that were on all their nodes have their turn once in a while only. */
  healNext(): Promise<HealResult>;
}

const TIMEOUT_MS = 6000;
/** With 20 seconds between rounds: ten minutes. */
const ROUNDS_A_TURN = 30;
/** Packets that are passed over in one go. */
const LOOKED_A_STEP = 1000;

export function makeHealer(
  { store, registry, nodeId, peers }: HealerNeeds,
  { rf = DEFAULT_COPIES, timeoutMs = TIMEOUT_MS } = {},
): Healer {
  /** Packets that all their nodes hold, as long as the members stay the same. */
  const settled = new Set<string>();
  let settledAmong = '';
  let round = 0;

  const isDue = (msgId: string): boolean =>
    !settled.has(msgId) || Number.parseInt(msgId.slice(0, 4), 16) % ROUNDS_A_TURN === round % ROUNDS_A_TURN;

  function* targetsOf(members: readonly LiveNode[], targets: Map<string, LiveNode[]>): Generator<number> {
    const byId = new Map(members.map((node) => [node.relayId, node]));
    let looked = 0;
    for (const msgId of store.meta.keys()) {
      if (isDue(msgId)) {
        const nodes = placement(msgId, members, rf).flatMap((relayId) => byId.get(relayId) ?? []);
        targets.set(msgId, nodes);
        yield 1;
      } else if (++looked % LOOKED_A_STEP === 0) yield 0;
    }
    for (const msgId of settled) if (!store.meta.has(msgId)) settled.delete(msgId);
  }

  function questionsOf(targets: ReadonlyMap<string, readonly LiveNode[]>) {
    const lists = new Map<string, { node: LiveNode; msgIds: string[] }>();
    for (const [msgId, nodes] of targets) {
      for (const node of nodes) {
        if (node.relayId === nodeId) continue;
        const question = lists.get(node.relayId) ?? { node, msgIds: [] };
        question.msgIds.push(msgId);
        lists.set(node.relayId, question);
      }
    }
    return [...lists.values()];
  }

  /** An ACK that another copy has received counts here too, if its signature does. */
  function isDelivered(
    msgId: string,
    target: readonly LiveNode[],
    answers: ReadonlyMap<string, Answers>,
  ): boolean {
    return target.some(({ relayId }) => {
      const ack = answers.get(relayId)?.acks.get(msgId);
      if (!ack) return false;
      const result = store.ack(msgId, ack.pub, ack.sig);
      return result.ok && 'deleted' in result;
    });
  }

  async function heal(): Promise<HealResult> {
    const result: HealResult = { checked: store.meta.size, backfilled: 0, droppedAck: 0, droppedSurplus: 0 };
    const members = registry.nodes();
    if (members.length === 0 || result.checked === 0) return result;
    const among = members.map(({ relayId, group }) => `${relayId} ${group}`).join();
    if (among !== settledAmong) settled.clear();
    settledAmong = among;

    const targets = new Map<string, LiveNode[]>();
    await runPaced(targetsOf(members, targets));
    const answers = await askHolders(peers, questionsOf(targets), timeoutMs);
    const copies = new Map<string, string[]>();
    await runPaced(judged(targets, answers, copies, result));
    result.backfilled = await sendCopies(store, peers, copies, timeoutMs);
    return result;
  }

  function* judged(
    targets: ReadonlyMap<string, readonly LiveNode[]>,
    answers: ReadonlyMap<string, Answers>,
    copies: Map<string, string[]>,
    result: HealResult,
  ): Generator<number> {
    for (const [msgId, target] of targets) {
      yield 1;
      if (!store.meta.has(msgId)) continue;
      if (isDelivered(msgId, target, answers)) {
        result.droppedAck++;
        continue;
      }
      const { isSettled, isSurplus, lacking } = verdictOn(msgId, target, nodeId, answers);
      if (isSettled) settled.add(msgId);
      else settled.delete(msgId);
      if (isSurplus && store.drop(msgId)) result.droppedSurplus++;
      for (const { endpoint } of lacking) {
        const msgIds = copies.get(endpoint) ?? [];
        msgIds.push(msgId);
        copies.set(endpoint, msgIds);
      }
    }
  }

  let isThorough = false;
  const join = joined(() => {
    if (isThorough) settled.clear();
    isThorough = false;
    round++;
    return heal();
  });

  return {
    healOnce() {
      isThorough = true;
      return join();
    },
    healNext: join,
  };
}
