/** A room as its home server shows it to this user. */
import { AppError } from '@tarvesk/basics';
import { type Fields, isFields, isRoomId, isUserId, listOf } from '@tarvesk/wire';
import { type RightsRoom, type RightsSection, secById, secOpen } from '../../room-rights/index.ts';

export interface SectionView extends RightsSection {
  /** The section's name, sealed with the room's key. */
  readonly meta?: unknown;
  readonly keyEpoch?: number;
  /** Somebody who holds the section's key may no longer read there. The key is changed before the next text. */
  readonly keyStale?: boolean;
}

/** A room's view. It lists the fields that the library reads; host apps get the others as they came. */
export interface RoomView extends RightsRoom<SectionView> {
  readonly id: string;
  readonly name?: string;
  readonly privacy?: string;
  readonly keyEpoch?: number;
  readonly keyStale?: boolean;
  readonly historyVisible?: boolean;
  /** The number of members, which people outside the room see in place of the lists. */
  readonly memberCount?: number;
  readonly [field: string]: unknown;
}

const USER_LISTS = ['admins', 'moderators', 'editors', 'members', 'subscribers', 'banned'] as const;

const isSection = (value: unknown): value is SectionView => isFields(value) && typeof value.id === 'string';

/**
 * Reads a room from a homeserver's reply, with only user ids and sections in its lists. Raises when the id is not a
 * room's: if a closed section passed for a room, everybody in that room would get the section's key.
 */
export function roomView(reply: Fields): RoomView {
  if (!isRoomId(reply.id)) throw new AppError('Сервер прислал не комнату', { code: 'server-error' });
  const lists = USER_LISTS.filter((name) => name in reply).map((name) => [
    name,
    listOf(reply[name]).filter(isUserId),
  ]);
  const sections = 'sections' in reply && { sections: listOf(reply.sections).filter(isSection) };
  return { ...reply, ...Object.fromEntries(lists), ...sections } as RoomView;
}

/** The epoch of the key of a room or section; 1 when there is no key yet. */
export const epochOf = ({ keyEpoch }: { readonly keyEpoch?: unknown }): number => Number(keyEpoch) || 1;

export const isSharedKeyGroup = (room: { type?: unknown; gk?: unknown } | null | undefined): boolean =>
  room?.type === 'group' && room.gk === true;

export const isPublicChannel = ({ type, privacy }: { type?: unknown; privacy?: unknown }): boolean =>
  type === 'channel' && privacy === 'public';

/** Whether a section is closed. A closed section has keys of its own, which only its readers get. */
export const isClosedSection = (room: RoomView, sec: string | null): boolean =>
  secById(room, sec) !== null && !secOpen(room, sec);

/** Everybody in the room who may hold its keys: the owner first, and no banned user. */
export function keyHoldersOf({
  owner,
  admins = [],
  subscribers = [],
  members = [],
  banned = [],
}: RoomView): string[] {
  const shutOut = new Set(banned);
  const holders = new Set([owner ?? '', ...admins, ...subscribers, ...members]);
  return [...holders].filter((user) => user && !shutOut.has(user));
}

/**
 * Raises when the user isn't in the room. People outside see no members, so a text of theirs would be sealed for nobody
 * and still count as sent.
 */
export function assertInside(room: RoomView, me: string): void {
  if (keyHoldersOf(room).includes(me)) return;
  const code = room.banned?.includes(me) ? 'banned' : 'not-member';
  throw new AppError('Вы не участник этой комнаты', { status: 403, code });
}

/** Everybody who gets a message to the room, except its sender. The owner stands among the members. */
export const recipientsOf = (room: RoomView, me: string): string[] =>
  [...new Set([...(room.members ?? []), ...(room.subscribers ?? []), ...(room.admins ?? [])])].filter(
    (user) => user !== me,
  );
