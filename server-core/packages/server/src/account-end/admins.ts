/** Finds the other administrators, so that the last one can't delete his account. */
import type { AccountEndNeeds } from './types.ts';

export function createAdmins({ store, rules }: AccountEndNeeds) {
  /** Whether an administrator keeps his account. One who has asked for its deletion doesn't. */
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
