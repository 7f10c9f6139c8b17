/** For a user who says that somebody else was in his account. */
import { statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { AccountMembers } from './types.ts';

export const takingBack = (c: Client) =>
  ({
    async takeBackAccount(password, newPassword) {
      // These two also help on a device that is too new to change the password.
      await c.endOtherLogins().catch((error: unknown) => {
        // Older homeservers leave it to the new password.
        if (statusOf(error) !== 404) throw error;
      });
      await c.cancelAccountDeletion();
      await c.changePassword(password, newPassword);
      // Last: whoever has seen the old one would come back with it the next day.
      return c.enableSeedRecovery(newPassword);
    },
  }) satisfies Partial<AccountMembers>;
