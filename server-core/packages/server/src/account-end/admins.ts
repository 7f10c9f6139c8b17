/** Who still administers the server once an account has ended. */
import type { AccountEndNeeds } from './types.ts';

export function createAdmins({ store, rules }: AccountEndNeeds) {
  /** Who has asked for the end of the account will soon be none. */
  const stays = (admin: string): boolean => !store.getAccount(admin)?.deletion;
  const otherAdmins = (userId: string): string[] =>
    [...new Set([...store.listAdmins(), ...rules.adminSet])].filter(
      (admin) => admin !== userId && store.hasAccount(admin) && !store.getTombstone(admin),
    );
  return {
    /** The other administrators with a living account. */
    otherAdmins,
    isLastAdmin: (userId: string): boolean => rules.isAdminUser(userId) && !otherAdmins(userId).some(stays),
  };
}

export type Admins = ReturnType<typeof createAdmins>;
