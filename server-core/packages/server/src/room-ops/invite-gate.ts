/** Who can be invited: users that exist, by people whom they allow to. */
import { BoundedMap, within } from '@tarvesk/basics';
import type { RoomOpNeeds } from './context.ts';

/** How long the room's home may take to bring an invitation that a user of this server has sent. */
const HANDED_ON_MS = 24 * 3_600_000;
const MAX_HANDED_ON = 100_000;
/** The longest that an invitation waits for the invitee's homeserver. */
const PATIENCE_MS = 1000;

type Invitation = [inviter: string, invitee: string, roomId: string];

type Needs = Pick<RoomOpNeeds, 'store' | 'delivery' | 'now'>;

export function createInviteGate({ store, delivery, now }: Needs) {
  const handedOn = new BoundedMap<string, true>({ max: MAX_HANDED_ON, ttlMs: HANDED_ON_MS, now });
  return {
    /** Whether the invitee's homeserver knows no such user. A silent homeserver stops no invitation. */
    isNobody: async (userId: string): Promise<boolean> =>
      (await within(PATIENCE_MS, delivery.accountState(userId))) === 'no-such-user',
    /** Whether the invitee's settings allow it. Only users of this server have any here. A null inviter is unknown. */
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
    /** Notes that a user of this server has invited somebody into a room elsewhere. */
    noteInvitation: (...invitation: Invitation) => void handedOn.set(invitation.join(' '), true),
    /** Whether a user of this server did invite: the room's home may claim anything. */
    hasInvited: (...invitation: Invitation): boolean => handedOn.has(invitation.join(' ')),
  };
}
