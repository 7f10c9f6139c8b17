/** What the other nodes say about the packets that this one holds. */
import { AppError, inChunks, inParallel } from '@tarvesk/basics';
import { jsonPost, PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { LiveNode } from '../records/registry.ts';
import type { AckRecord } from '../store/types.ts';

/** The body of a longer list is more than a node reads. */
const IDS_A_QUESTION = 3000;
const AT_ONCE = 4;

export class Answers {
  readonly present = new Set<string>();
  readonly acks = new Map<string, Pick<AckRecord, 'pub' | 'sig'>>();

  /** Takes from a stranger's answer only what was asked. */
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

/** By node id. A node that did not answer is missing, and is asked nothing more. */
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
      // Silence is no answer: nothing is copied to this node now, and nothing removed on its word.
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
      // It is there, but knows nothing of such questions.
      if (error instanceof AppError && error.code === 'NOT_JSON') return {};
      throw error;
    }
  }
}
