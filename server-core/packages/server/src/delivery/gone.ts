/** Knows whether a recipient exists or has ended the account, and what senders are told of it. */
import { GONE_TEXT, type GoneCode } from '@tarvesk/wire';
import type { DeliveryOptions } from './types.ts';

/** How long another homeserver may take to say whether an account exists. */
const PATIENCE_MS = 3000;

export function createGone({ store, rules, federation }: DeliveryOptions) {
  function tombstoneOf(userId: string) {
    try {
      return store.getTombstone(userId);
    } catch {
      // The database can't be read. It is better to deliver to a deleted account than to refuse a living one.
      return null;
    }
  }

  function recipientGone(userId: string): GoneCode | null {
    if (typeof userId !== 'string' || !userId || !rules.isLocal(userId)) return null;
    const tombstone = tombstoneOf(userId);
    if (tombstone) return tombstone.state === 'memorial' ? 'user-memorial' : 'user-deleted';
    return store.hasAccount(userId) || store.getUser(userId) ? null : 'no-such-user';
  }

  function dates(userId: string, code: GoneCode): { deletedAt?: number; diedOn?: string } {
    const tombstone = code === 'no-such-user' ? null : tombstoneOf(userId);
    return {
      ...(tombstone?.at ? { deletedAt: tombstone.at } : undefined),
      ...(tombstone?.diedOn ? { diedOn: tombstone.diedOn } : undefined),
    };
  }

  return {
    recipientGone,
    /**
     * What a user's own homeserver says about the account. Undefined when that homeserver is silent, or too old to
     * tell.
     */
    async accountState(userId: string): Promise<unknown> {
      if (rules.isLocal(userId)) return recipientGone(userId) ?? 'ok';
      const answer = await federation.askHome(userId, 'peer-state', { timeoutMs: PATIENCE_MS });
      return answer?.data.state;
    },
    goneStatus: (code: GoneCode): 404 | 410 => (code === 'no-such-user' ? 404 : 410),
    goneBody: (userId: string, code: GoneCode): Record<string, unknown> => ({
      error: GONE_TEXT[code] ?? 'Получатель недоступен',
      code,
      ...dates(userId, code),
    }),
    goneInfo: (userId: string, code: GoneCode): Record<string, unknown> => ({
      state: code,
      ...dates(userId, code),
    }),
  };
}

export type Gone = ReturnType<typeof createGone>;
