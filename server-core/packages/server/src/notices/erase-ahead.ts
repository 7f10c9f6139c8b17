/** Erases long lists of messages in steps. All at once, the longest list would hold up everybody for half a second. */
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Store } from '../store/index.ts';

const AT_ONCE = 500;

interface Lists {
  readonly msgIds: readonly string[];
  readonly seqs: readonly number[];
}

/**
 * Erases all but the last part of the lists, and gives that part: the caller erases it and tells the devices. `before`
 * are the ids that were erased.
 */
export async function eraseAhead(
  store: Pick<Store, 'deleteConversation'>,
  userId: string,
  peer: string | null,
  { msgIds, seqs }: Lists,
  options: { strict?: boolean; rows?: readonly number[] } = {},
): Promise<Lists & { removed: number; before: string[] }> {
  const before: string[] = [];
  let removed = 0;
  for (let at = 0; ; at += AT_ONCE) {
    const end = at + AT_ONCE;
    const part = { msgIds: msgIds.slice(at, end), seqs: seqs.slice(at, end) };
    if (end >= Math.max(msgIds.length, seqs.length)) return { ...part, removed, before };
    const erased = store.deleteConversation(userId, peer, part.msgIds, part.seqs, {
      ...options,
      isLast: false,
    });
    removed += erased.removed;
    before.push(...erased.msgIds);
    await turnOf([userId]);
  }
}
