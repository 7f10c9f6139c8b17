/**
 * Keeps copies of each packet on a few nodes, while nodes come and go. `placement` computes the same few on every node,
 * so no node has to coordinate the others.
 */
import { joined } from '@tarvesk/basics';
import { DEFAULT_COPIES, placement } from '@tarvesk/network';
import { type PeerClient, runPaced } from '@tarvesk/platform';
import type { LiveNode, Registry } from '../records/registry.ts';
import type { Store } from '../store/store.ts';
import { sendCopies } from './copying.ts';
import { type Answers, askHolders } from './holders.ts';

export interface HealerNeeds {
  store: Store;
  registry: Pick<Registry, 'nodes'>;
  nodeId: string;
  peers: PeerClient;
}

export interface HealResult {
  /** How many packets the node held when the round began. */
  checked: number;
  backfilled: number;
  droppedAck: number;
  droppedSurplus: number;
}

export type Healer = ReturnType<typeof makeHealer>;

const TIMEOUT_MS = 6000;
/** A packet that has all its copies is checked in one of so many rounds, which is once in ten minutes. */
const ROUNDS_A_TURN = 30;
/** How many packets that need no check are skipped before requests are served. */
const LOOKED_A_STEP = 1000;

function addTo<Key>(lists: Map<Key, string[]>, key: Key, msgId: string): void {
  const list = lists.get(key);
  if (list) list.push(msgId);
  else lists.set(key, [msgId]);
}

export function makeHealer(
  { store, registry, nodeId, peers }: HealerNeeds,
  { rf = DEFAULT_COPIES, timeoutMs = TIMEOUT_MS } = {},
) {
  /** Packets that have all their copies. The list is cleared whenever a node joins or leaves the network. */
  const settled = new Set<string>();
  let settledAmong = '';
  let round = 0;

  const isDue = (msgId: string): boolean =>
    !settled.has(msgId) || Number.parseInt(msgId.slice(0, 4), 16) % ROUNDS_A_TURN === round % ROUNDS_A_TURN;

  /** Notes in `targets` which nodes should hold each packet, and in `questions` what to ask each of those nodes. */
  function* questionsOf(
    members: readonly LiveNode[],
    targets: Map<string, readonly LiveNode[]>,
    questions: Map<LiveNode, string[]>,
  ): Generator<number> {
    const byId = new Map(members.map((node) => [node.relayId, node]));
    let looked = 0;
    for (const msgId of store.meta.keys()) {
      if (!isDue(msgId)) {
        if (++looked % LOOKED_A_STEP === 0) yield 0;
        continue;
      }
      const nodes = placement(msgId, members, rf).flatMap((relayId) => byId.get(relayId) ?? []);
      targets.set(msgId, nodes);
      for (const node of nodes) if (node.relayId !== nodeId) addTo(questions, node, msgId);
      yield 1;
    }
    for (const msgId of settled) if (!store.meta.has(msgId)) settled.delete(msgId);
  }

  /**
   * Whether the recipient has confirmed the packet to another node. His signed confirmation deletes the copy here as
   * well.
   */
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

  /** Decides what this node does with its copy, by the answers of the nodes that should hold one. */
  function verdictOn(msgId: string, target: readonly LiveNode[], answers: ReadonlyMap<string, Answers>) {
    const holds = ({ relayId }: LiveNode) =>
      relayId === nodeId || answers.get(relayId)?.present.has(msgId) === true;
    const holders = target.filter(holds);
    const isListed = target.some(({ relayId }) => relayId === nodeId);
    const isSettled = target.length > 0 && holders.length === target.length;
    // The first chosen node that holds the packet sends the copies. Nodes before it in the list may have just joined,
    // and lack the packet.
    const isCopier = isListed ? holders[0]?.relayId === nodeId : holders.length === 0;
    // A node that didn't answer gets no copy in this round. A node that has the recipient's confirmation needs none.
    const lacks = (node: LiveNode) => !holds(node) && answers.get(node.relayId)?.acks.has(msgId) === false;
    return { isSettled, isSurplus: isSettled && !isListed, lacking: isCopier ? target.filter(lacks) : [] };
  }

  async function heal(): Promise<HealResult> {
    const result: HealResult = { checked: store.meta.size, backfilled: 0, droppedAck: 0, droppedSurplus: 0 };
    const members = registry.nodes();
    if (members.length === 0 || result.checked === 0) return result;
    const among = members.map(({ relayId, group }) => `${relayId} ${group}`).join();
    if (among !== settledAmong) settled.clear();
    settledAmong = among;

    const targets = new Map<string, readonly LiveNode[]>();
    const questions = new Map<LiveNode, string[]>();
    await runPaced(questionsOf(members, targets, questions));
    const answers = await askHolders(peers, questions, timeoutMs);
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
      const { isSettled, isSurplus, lacking } = verdictOn(msgId, target, answers);
      if (isSurplus && !store.isRoomy()) {
        store.drop(msgId);
        result.droppedSurplus++;
        continue;
      }
      if (isSettled) settled.add(msgId);
      else settled.delete(msgId);
      for (const { endpoint } of lacking) addTo(copies, endpoint, msgId);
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
    /** Checks every packet. */
    healOnce() {
      isThorough = true;
      return join();
    },
    /** Checks new and incomplete packets, and some of those that have all their copies. */
    healNext: join,
  };
}
