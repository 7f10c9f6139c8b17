/**
 * Keeps each packet on the nodes that placement names for it, as nodes come and go. Everybody decides from the same
 * members, so nobody coordinates.
 */
import { BoundedMap, joined } from '@tarvesk/basics';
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

export type Healer = ReturnType<typeof makeHealer>;

const TIMEOUT_MS = 6000;
/** With 20 seconds between rounds: ten minutes. */
const ROUNDS_A_TURN = 30;
/** A node that still lacks what it was given for our work may ask for more after an hour. */
const PAID_MS = 3_600_000;
const MAX_PAID = 10_000;
/** Packets that are passed over in one go. */
const LOOKED_A_STEP = 1000;
/** What is left then has its turn in the next round: after nodes have joined, half of a store may be surplus. */
const DROPPING_MS = 30_000;

export function makeHealer(
  { store, registry, nodeId, peers }: HealerNeeds,
  { rf = DEFAULT_COPIES, timeoutMs = TIMEOUT_MS } = {},
) {
  /** Packets that all their nodes hold, as long as the members stay the same. */
  const settled = new Set<string>();
  let settledAmong = '';
  const paid = new BoundedMap<string, string>({ max: MAX_PAID, ttlMs: PAID_MS });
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

  /** One for each node: about all packets that it should hold. */
  function* questionsOf(
    targets: ReadonlyMap<string, readonly LiveNode[]>,
    questions: Map<string, { node: LiveNode; msgIds: string[] }>,
  ): Generator<number> {
    for (const [msgId, nodes] of targets) {
      yield 1;
      for (const node of nodes) {
        if (node.relayId === nodeId) continue;
        const question = questions.get(node.relayId) ?? { node, msgIds: [] };
        question.msgIds.push(msgId);
        questions.set(node.relayId, question);
      }
    }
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
    const questions = new Map<string, { node: LiveNode; msgIds: string[] }>();
    await runPaced(questionsOf(targets, questions));
    const answers = await askHolders(peers, [...questions.values()], timeoutMs);
    const copies = new Map<string, string[]>();
    const surplus: string[] = [];
    await runPaced(judged(targets, answers, copies, surplus, result));
    // What is missing somewhere comes before what there is too much of.
    result.backfilled = await sendCopies(store, peers, copies, timeoutMs, paid);
    const end = performance.now() + DROPPING_MS;
    await runPaced(
      surplus.values().map((msgId) => Number(store.drop(msgId))),
      (count) => {
        result.droppedSurplus += count;
      },
      () => performance.now() > end,
    );
    return result;
  }

  function* judged(
    targets: ReadonlyMap<string, readonly LiveNode[]>,
    answers: ReadonlyMap<string, Answers>,
    copies: Map<string, string[]>,
    surplus: string[],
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
      if (isSurplus) surplus.push(msgId);
      else if (isSettled) settled.add(msgId);
      else settled.delete(msgId);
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
    /** Looks at every packet. */
    healOnce() {
      isThorough = true;
      return join();
    },
    /** For regular rounds: packets that were on all their nodes have their turn once in a while only. */
    healNext: join,
  };
}
