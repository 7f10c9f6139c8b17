/** Who can be invited: users that exist, by people whom they allow to. */
import { within } from '@tarvesk/basics';
import type { RoomOpNeeds } from './context.ts';

/** The longest that an invitation waits for the invitee's homeserver. */
const PATIENCE_MS = 1000;

export function createInviteGate({ store, delivery }: Pick<RoomOpNeeds, 'store' | 'delivery'>) {
  return {
    /** Whether the invitee's homeserver says that there is no such user. If it is silent, the invitation is sent. */
    isNobody: async (userId: string): Promise<boolean> =>
      (await within(PATIENCE_MS, delivery.accountState(userId))) === 'no-such-user',
    /** Whether the invitee's settings allow the invitation. Only users of this server have settings here. */
    mayInvite(inviter: string, invitee: string): boolean {
      const choices = inviter === invitee ? null : store.getPrivacy(invitee);
      if (!choices) return true;
      const names = (list: unknown) => Array.isArray(list) && list.includes(inviter);
      if (names(choices.blocked)) return false;
      const { groups = 'all' } = choices;
      if (groups === 'all') return true;
      return names(choices.groupsAllow) || (groups === 'contacts' && store.isPeer(invitee, inviter));
    },
  };
}
