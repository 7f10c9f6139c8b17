/** For a user who says that somebody else was in his account. */
import { codeOf, statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { AccountMembers } from './types.ts';

export const takingBack = (c: Client) =>
  ({
    async takeBackAccount(password, newPassword) {
      // First: a child that plays with the button must not throw out whoever has forgotten the password.
      const refusal = await c.changePassword(password, newPassword).catch((error: unknown) => error);
      if (refusal instanceof Error && codeOf(refusal) !== 'device-too-new') throw refusal;
      // These two also help on a device that is too new to change the password.
      await c.endOtherLogins().catch((error: unknown) => {
        // Older homeservers leave it to the new password.
        if (statusOf(error) !== 404) throw error;
      });
      await c.cancelAccountDeletion();
      if (refusal instanceof Error) throw refusal;
      // Last: whoever has seen the old one would come back with it the next day.
      return c.enableSeedRecovery(newPassword);
    },
  }) satisfies Partial<AccountMembers>;
