/** The rights of members who are no managers: those of the room, and exceptions for single members. */
import { entryOf } from './listed.ts';
import { isManager, roleOf } from './roles.ts';
import { type MaybeRoom, type MaybeUser, PERM_KEYS, type PermKey, type Perms } from './types.ts';

export const DEFAULT_PERMS: Readonly<Perms> = {
  sendMessages: true,
  sendMedia: true,
  addMembers: true,
  pinMessages: true,
  changeInfo: true,
  changeOwnTag: false,
};

const permsFrom = (allowed: (key: PermKey) => unknown): Perms =>
  Object.fromEntries(PERM_KEYS.map((key) => [key, Boolean(allowed(key))])) as Perms;

export const ALL_PERMS: Readonly<Perms> = permsFrom(() => true);

export const basePerms = (room: MaybeRoom): Perms => ({ ...DEFAULT_PERMS, ...room?.perms });

export function exceptionOf(room: MaybeRoom, user: MaybeUser): Partial<Perms> | null {
  const exception = user ? entryOf(room?.permExceptions, user) : null;
  return exception && typeof exception === 'object' ? exception : null;
}

/** The rights of an ordinary member. His own exception decides first, then the rights that the room gives to all. */
export function participantPerms(room: MaybeRoom, user: MaybeUser): Perms {
  const base = basePerms(room);
  const exception = exceptionOf(room, user) ?? {};
  return permsFrom((key) => (Object.hasOwn(exception, key) ? exception[key] : base[key]));
}

export const effectivePerms = (room: MaybeRoom, user: MaybeUser): Perms =>
  isManager(room, user) ? { ...ALL_PERMS } : participantPerms(room, user);

export function permSource(room: MaybeRoom, user: MaybeUser, key: PermKey): 'role' | 'personal' | 'group' {
  if (isManager(room, user)) return 'role';
  return Object.hasOwn(exceptionOf(room, user) ?? {}, key) ? 'personal' : 'group';
}

/** The exception that gives a member the wanted rights; null when the room gives the same. */
export function exceptionFromPerms(
  room: MaybeRoom,
  wanted: Partial<Perms> | null | undefined,
): Partial<Perms> | null {
  const base = basePerms(room);
  const differing = PERM_KEYS.filter(
    (key) => wanted && Object.hasOwn(wanted, key) && Boolean(wanted[key]) !== Boolean(base[key]),
  );
  if (differing.length === 0) return null;
  return Object.fromEntries(differing.map((key) => [key, Boolean(wanted?.[key])]));
}

/** The rights that the user's own exception takes away. */
export function restrictionsOf(room: MaybeRoom, user: MaybeUser): PermKey[] {
  if (room?.type !== 'group' || isManager(room, user)) return [];
  const exception = exceptionOf(room, user) ?? {};
  return PERM_KEYS.filter((key) => Object.hasOwn(exception, key) && !exception[key]);
}

export const canEditMemberPerms = (room: MaybeRoom, actor: MaybeUser, target: MaybeUser): boolean =>
  room?.type === 'group' &&
  actor !== target &&
  ['member', 'moderator'].includes(roleOf(room, target)) &&
  isManager(room, actor);
