/** Whom a user lets add him to groups. */
import type { Store } from '../store/index.ts';

export interface InviteGate {
  /** Only users of this server have choices here; anybody else may be invited. */
  mayInvite(inviter: string, invitee: string): boolean;
}

export const createInviteGate = ({ store }: { store: Pick<Store, 'getPrivacy' | 'isPeer'> }): InviteGate => ({
  mayInvite(inviter, invitee) {
    const choices = inviter === invitee ? null : store.getPrivacy(invitee);
    if (!choices) return true;
    const names = (list: unknown) => Array.isArray(list) && list.includes(inviter);
    if (names(choices.blocked)) return false;
    const { groups = 'all' } = choices;
    return (
      groups === 'all' ||
      names(choices.groupsAllow) ||
      (groups === 'contacts' && store.isPeer(invitee, inviter))
    );
  },
});
