/** Finds the other administrators, so that the last one can't delete his account. */
import type { AccountEndNeeds } from './types.ts';

export function createAdmins({ store, rules }: AccountEndNeeds) {
  /** An administrator who has asked for the deletion of his own account doesn't count. */
  const stays = (admin: string): boolean => !store.getAccount(admin)?.deletion;
  const otherAdmins = (userId: string): string[] =>
    [...new Set([...store.listAdmins(), ...rules.adminSet])].filter(
      (admin) => admin !== userId && store.hasAccount(admin) && !store.getTombstone(admin),
    );
  return {
    /** The other administrators whose accounts haven't ended. */
    otherAdmins,
    isLastAdmin: (userId: string): boolean => rules.isAdminUser(userId) && !otherAdmins(userId).some(stays),
  };
}

export type Admins = ReturnType<typeof createAdmins>;
