/** Who can be invited: users that exist, by whom they let add them to groups. */
import { BoundedMap, within } from '@tarvesk/basics';
import type { RoomOpNeeds } from './context.ts';

/** A room's home sends the invitation on as soon as it can reach us, as we have just reached it. */
const HANDED_ON_MS = 24 * 3_600_000;
const MAX_HANDED_ON = 100_000;
/** The longest that an invitation waits for the invitee's homeserver. */
const PATIENCE_MS = 1000;

type Invitation = [inviter: string, invitee: string, roomId: string];

type Needs = Pick<RoomOpNeeds, 'store' | 'delivery' | 'now'>;

export function createInviteGate({ store, delivery, now }: Needs) {
  const handedOn = new BoundedMap<string, true>({ max: MAX_HANDED_ON, ttlMs: HANDED_ON_MS, now });
  return {
    /** The name was misspelt, as its homeserver says. A silent one stops no invitation. */
    isNobody: async (userId: string): Promise<boolean> =>
      (await within(PATIENCE_MS, delivery.accountState(userId))) === 'no-such-user',
    /** Only users of this server have choices here; anybody else may be invited. Null: nobody knows who invites. */
    mayInvite(inviter: string | null, invitee: string): boolean {
      const choices = inviter === invitee ? null : store.getPrivacy(invitee);
      if (!choices) return true;
      const names = (list: unknown) => Array.isArray(list) && list.includes(inviter);
      if (names(choices.blocked)) return false;
      const { groups = 'all' } = choices;
      if (groups === 'all') return true;
      if (inviter === null) return false;
      return names(choices.groupsAllow) || (groups === 'contacts' && store.isPeer(invitee, inviter));
    },
    /** A user of this server invites somebody into a room of another one. */
    noteInvitation: (...invitation: Invitation) => void handedOn.set(invitation.join(' '), true),
    /** Whether that happened: another server may claim anything. */
    hasInvited: (...invitation: Invitation): boolean => handedOn.has(invitation.join(' ')),
  };
}
