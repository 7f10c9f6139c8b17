/** Asks other nodes which of this node's packets they hold, and which have been delivered. */
import { AppError, inChunks, inParallel } from '@tarvesk/basics';
import { jsonPost, PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { LiveNode } from '../records/registry.ts';
import type { AckRecord } from '../store/types.ts';

/** The most packets in one question. A node would refuse a longer list. */
const IDS_A_QUESTION = 3000;
const AT_ONCE = 4;

export class Answers {
  readonly present = new Set<string>();
  readonly acks = new Map<string, Pick<AckRecord, 'pub' | 'sig'>>();

  /** Takes in a node's answer about the packets in `asked`. What it says about others is ignored. */
  add(asked: readonly string[], answer: unknown): void {
    const { present, acked, ackRecs } = (answer ?? {}) as Record<string, unknown>;
    const listed = (list: unknown) => new Set(Array.isArray(list) ? list : []);
    const [there, delivered] = [listed(present), listed(acked)];
    const records = (ackRecs ?? {}) as Record<string, Partial<AckRecord> | undefined>;
    for (const msgId of asked) {
      if (there.has(msgId)) this.present.add(msgId);
      if (!delivered.has(msgId)) continue;
      const { pub, sig } = (Object.hasOwn(records, msgId) && records[msgId]) || {};
      this.acks.set(msgId, { pub: String(pub ?? ''), sig: String(sig ?? '') });
    }
  }
}

/**
 * Asks each node its questions, and gives the answers by node id. A node that fails to answer one question is left out.
 */
export async function askHolders(
  peers: PeerClient,
  questions: ReadonlyMap<LiveNode, readonly string[]>,
  timeoutMs: number,
): Promise<Map<string, Answers>> {
  const answered = new Map<string, Answers>();
  await inParallel([...questions], AT_ONCE, async ([node, msgIds]) => {
    const answers = new Answers();
    try {
      for (const asked of inChunks(msgIds, IDS_A_QUESTION)) {
        answers.add(asked, await ask(node.endpoint, asked));
      }
      answered.set(node.relayId, answers);
    } catch {
      // A silent node is left out: nothing is copied to it now, and no packet is removed because of it.
    }
  });
  return answered;

  async function ask(endpoint: string, msgIds: readonly string[]): Promise<unknown> {
    try {
      return await peers.askJson({
        endpoint,
        path: '/dd/have',
        ...jsonPost({ msgIds }),
        timeoutMs,
        maxBytes: PEER_ANSWER.list,
      });
    } catch (error) {
      // The node answered, but not with JSON: its release doesn't know this question. It counts as a node without
      // packets.
      if (error instanceof AppError && error.code === 'NOT_JSON') return {};
      throw error;
    }
  }
}
