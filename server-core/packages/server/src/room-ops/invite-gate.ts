/** Who can be invited: users that exist, by people whom they allow to. */
import { within } from '@tarvesk/basics';
import type { RoomOpNeeds } from './context.ts';

/** The longest that an invitation waits for the invitee's homeserver. */
const PATIENCE_MS = 1000;

export function createInviteGate({ store, delivery }: Pick<RoomOpNeeds, 'store' | 'delivery'>) {
  return {
    /** Whether the invitee's homeserver knows no such user. A silent homeserver stops no invitation. */
    isNobody: async (userId: string): Promise<boolean> =>
      (await within(PATIENCE_MS, delivery.accountState(userId))) === 'no-such-user',
    /** Whether the invitee's settings allow it. Only users of this server have any here. */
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
