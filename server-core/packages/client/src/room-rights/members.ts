/** What a user may do to other participants and to messages. */
import { myRights } from './composer.ts';
import { effectivePerms } from './perms.ts';
import { isManager, isModerator, rankOf, roleOf, takesPart } from './roles.ts';
import type { MaybeRoom, MaybeUser } from './types.ts';

/** Whether a user may remove or ban another one. That one must have a lower rank, so it is never the owner. */
export const canActOn = (room: MaybeRoom, actor: MaybeUser, target: MaybeUser): boolean =>
  Boolean(target) &&
  actor !== target &&
  isModerator(room, actor) &&
  rankOf(room, actor) > rankOf(room, target);

/**
 * Nobody changes his own role. The owner may change that of any other participant, an admin only
 * that of participants who are neither owner nor admin. Moderators may change none.
 */
export function canSetRole(room: MaybeRoom, actor: MaybeUser, target: MaybeUser): boolean {
  if (actor === target || !takesPart(room, target)) return false;
  if (roleOf(room, actor) === 'owner') return true;
  return roleOf(room, actor) === 'admin' && !isManager(room, target);
}

/**
 * One's own tag depends on the right `changeOwnTag`. For another's tag the actor must be a manager
 * of higher rank: an admin (2) may set a moderator's (1), but not another admin's (2).
 */
export function canSetTag(room: MaybeRoom, actor: MaybeUser, target: MaybeUser): boolean {
  if (!takesPart(room, target)) return false;
  if (actor === target) return myRights(room, actor).canChangeOwnTag;
  return isManager(room, actor) && rankOf(room, actor) > rankOf(room, target);
}

export const canTransfer = (room: MaybeRoom, actor: MaybeUser, target: MaybeUser): boolean =>
  actor !== target && roleOf(room, actor) === 'owner' && takesPart(room, target);

export const roleAfterTransfer = (room: MaybeRoom): 'subscriber' | 'member' =>
  room?.type === 'channel' ? 'subscriber' : 'member';

/**
 * Participation is checked first, since `effectivePerms` would give even an outsider the room's
 * default rights, and pinning is among them.
 */
export const canPin = (room: MaybeRoom, user: MaybeUser): boolean =>
  takesPart(room, user) &&
  (room?.type === 'channel' ? isManager(room, user) : effectivePerms(room, user).pinMessages);

/**
 * An empty id returns false at once, so it can't match an entry that has no `msgId`.
 */
export const isKept = (room: MaybeRoom, msgId: string | null | undefined): boolean =>
  Boolean(msgId) && Array.isArray(room?.keep) && room.keep.some((entry) => entry?.msgId === msgId);

/**
 * Owner and admins only; a moderator's rank is not enough.
 */
export const canKeep = isManager;
