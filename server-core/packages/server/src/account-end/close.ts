/** Ends an account for good, and erases what it leaves behind. */
import { errorMessage, joined } from '@tarvesk/basics';
import { runPaced } from '@tarvesk/platform';
import { fieldsOf } from '@tarvesk/wire';
import { leaveSites } from '../accounts/end-others.ts';
import { chatNamed } from '../storage/index.ts';
import type { Tombstone } from '../store/index.ts';
import type { AccountEndNeeds } from './types.ts';

/** What others learn of an ended account. */
export type EndedAs = Partial<Tombstone> & {
  reason: 'self' | 'admin' | 'legacy';
  state: 'deleted' | 'memorial';
};

export function createCloser(needs: AccountEndNeeds) {
  const { store, storage, live, pushWake, rules, legacy, now, isEnding, log } = needs;

  /**
   * Erases what ended accounts and deleted rooms have left in the database and on the disk. A call during another one
   * joins it. Never fails.
   */
  const eraseRests = joined(async () => {
    try {
      for (let left = store.halfErased(); left.length > 0 && !isEnding(); left = store.halfErased()) {
        for (const id of left) {
          if (store.getTombstone(id)?.state !== 'memorial')
            await storage.removeOfChat(id.startsWith('!') ? id : chatNamed(id), Number.POSITIVE_INFINITY);
          await runPaced(store.eraseRest(id), undefined, isEnding);
        }
      }
    } catch (error) {
      if (!isEnding()) log(`остатки удалённых аккаунтов: ${errorMessage(error)}`);
    }
  });

  return {
    eraseRests,

    /**
     * Ends an account and returns the time. From now on the record `ended` stands in its place. `inherit` hands things
     * on to the heir in the same transaction.
     */
    close(userId: string, ended: EndedAs, inherit?: () => void): number {
      const at = now();
      const { reason, state, diedOn } = ended;
      const memorial = state === 'memorial';
      if (reason !== 'legacy') legacy.configure(userId, { off: true });
      for (const { owner } of store.listDuties(userId)) {
        const declined = legacy.answer(userId, { owner, action: 'decline' });
        declined.catch((error) => log(`доверенное лицо ${userId}: ${errorMessage(error)}`));
      }
      // Contacts, picture and keys are read now, since they are erased with the account.
      const contacts = store.peersOf(userId);
      const { mediaId } = fieldsOf(store.getProfile(userId)?.avatar);
      const { pgpPublicKey } = fieldsOf(store.getUser(userId)?.publicBundle);
      const devices = store.deviceKeysOf(userId);
      // All of this is one transaction. After a crash in between, a stranger could sign up under the user's name.
      store._tx(() => {
        inherit?.();
        store.endAccount(userId, { memorial });
        store.endSignIns(userId);
        // A memorial account is no administrator. If it still counted as one, the last living administrator could
        // delete his account.
        if (memorial) store._updateAccount(userId, { deletion: null, isAdmin: false });
        // The user's public keys stay. With them, new devices of others can still check what he has written.
        store.putTombstone(userId, { ...ended, at, pgpPublicKey, devices });
        if (!memorial) store.logDel('account-delete', { userId, n: 1, detail: reason });
      });

      const why = reason === 'legacy' ? 'account-legacy' : 'account-deleted';
      live.closeDeadLogins(userId, { type: 'account', event: 'session-revoked', at, reason: why });
      pushWake.forgetPush(userId);
      leaveSites(needs, userId);
      if (!memorial && typeof mediaId === 'string') void storage.removeAll([mediaId], userId);
      const gone = memorial
        ? ({ state: 'user-memorial', diedOn: diedOn ?? null } as const)
        : ({ state: 'user-deleted' } as const);
      for (const contact of contacts) {
        if (contact !== userId && rules.isLocal(contact)) {
          live.notifyEvent(contact, { type: 'peer-gone', userId, at, ...gone });
        }
      }
      void eraseRests();
      return at;
    },
  };
}

export type AccountCloser = ReturnType<typeof createCloser>;
