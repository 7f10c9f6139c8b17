/** Tells what a user may do in a room, and why he can't write there. */
import { listed } from './listed.ts';
import { effectivePerms, permSource } from './perms.ts';
import { isManager, isModerator, type Role, roleOf } from './roles.ts';
import type { MaybeRoom, MaybeUser, PermKey, Perms } from './types.ts';

/**
 * `code` is null exactly when the user may post. `detail` refines the answer, and in the case
 * "readonly-admin" it comes with permission to post.
 */
export type ComposerState =
  | { canPost: true; code: null; detail: null | 'readonly-admin' }
  | { canPost: false; code: 'no-send'; detail: 'personal' | 'group' }
  | { canPost: false; code: 'loading'; detail: null | 'room-incomplete' }
  | { canPost: false; code: 'channel' | 'banned' | 'readonly' | 'id-mismatch' | 'not-member'; detail: null };

const OPEN = { canPost: true, code: null, detail: null } as const;
const closed = (code: 'loading' | 'channel' | 'banned' | 'readonly' | 'id-mismatch' | 'not-member') =>
  ({ canPost: false, code, detail: null }) as const;

/**
 * The room's own type wins. `conversationType` helps while there is no room or it has no type, and
 * an empty text counts as missing in both.
 */
const typeOf = (room: MaybeRoom, conversationType?: string): string =>
  room?.type || conversationType || 'group';

/**
 * The first matching rule decides, so the order matters: a banned user learns of his ban even in a
 * read-only room, and managers pass before the list of members is looked at, so they need not
 * stand in it. Without a room, a channel is closed as loading, but any other conversation is open.
 */
export function composerState(room: MaybeRoom, me: MaybeUser, conversationType?: string): ComposerState {
  const channel = typeOf(room, conversationType) === 'channel';
  if (!room) return channel ? closed('loading') : OPEN;
  const manager = isManager(room, me);
  if (channel) return manager ? OPEN : closed('channel');
  if (roleOf(room, me) === 'banned') return closed('banned');
  if (room.readOnly) return manager ? { ...OPEN, detail: 'readonly-admin' } : closed('readonly');
  if (manager) return OPEN;
  // People outside the room see the number of its members in place of the list. A view with neither is incomplete.
  if (!room.members?.length && room.memberCount === undefined)
    return { canPost: false, code: 'loading', detail: 'room-incomplete' };
  if (!listed(room.members, me)) return closed(looselyListed(room, me) ? 'id-mismatch' : 'not-member');
  if (effectivePerms(room, me).sendMessages) return OPEN;
  // Managers have returned above, so the source is either the user's own exception or the room's
  // rights.
  const source = permSource(room, me, 'sendMessages');
  return { canPost: false, code: 'no-send', detail: source === 'personal' ? source : 'group' };
}

/** Whether the room lists the user's id in another spelling. Then the app has mixed up ids. */
function looselyListed(room: NonNullable<MaybeRoom>, me: MaybeUser): boolean {
  const fold = (id: unknown): string =>
    String(id ?? '')
      .trim()
      .toLowerCase();
  const wanted = fold(me);
  const ids = [room.owner, ...(room.admins ?? []), ...(room.members ?? [])];
  // An empty id must not match: a missing owner is folded to an empty text as well.
  return wanted !== '' && ids.some((id) => fold(id) === wanted);
}

export interface RightsSummary {
  role: Role;
  type: string;
  /**
   * These come from the room's rights and the user's exception alone, without regard to
   * membership. Somebody outside the room can have true here while the `can` fields are false.
   */
  perms: Perms;
  composer: ComposerState;
  canPost: boolean;
  canMedia: boolean;
  canInvite: boolean;
  canChangeInfo: boolean;
  canChangeOwnTag: boolean;
  canManage: boolean;
  canModerate: boolean;
  isOwner: boolean;
}

/**
 * Works without a room too. The rights checked by `may` are then all false, though `canPost` can
 * be true for a group.
 */
export function myRights(room: MaybeRoom, me: MaybeUser, conversationType?: string): RightsSummary {
  const type = typeOf(room, conversationType);
  const role = roleOf(room, me);
  const perms = effectivePerms(room, me);
  const composer = composerState(room, me, type);
  const manager = isManager(room, me);
  // Ordinary readers of a channel get none of the rights that `may` checks, even where `perms`
  // grants them by default.
  const groupMember = type !== 'channel' && (manager || listed(room?.members, me));
  const may = (key: PermKey): boolean => manager || (groupMember && perms[key]);
  return {
    role,
    type,
    perms,
    composer,
    canPost: composer.canPost,
    canMedia: composer.canPost && (type === 'channel' || perms.sendMedia),
    canInvite: may('addMembers'),
    canChangeInfo: may('changeInfo'),
    canChangeOwnTag: may('changeOwnTag'),
    canManage: manager,
    canModerate: isModerator(room, me),
    isOwner: role === 'owner',
  };
}
