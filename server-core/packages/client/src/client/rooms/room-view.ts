/** A room as its home server shows it to this user. */
import { AppError } from '@tarvesk/basics';
import { type Fields, isFields, isRoomId, isUserId, listOf } from '@tarvesk/wire';
import { type RightsRoom, type RightsSection, secById, secOpen } from '../../room-rights/index.ts';

export interface SectionView extends RightsSection {
  /** The sealed name. */
  readonly meta?: unknown;
  readonly keyEpoch?: number;
  /** A reader has left who holds the key: it is changed before the next text. */
  readonly keyStale?: boolean;
}

/** The fields that the library reads. Hosts get the others as they came. */
export interface RoomView extends RightsRoom<SectionView> {
  readonly id: string;
  readonly name?: string;
  readonly privacy?: string;
  readonly keyEpoch?: number;
  readonly keyStale?: boolean;
  readonly historyVisible?: boolean;
  /** Strangers see this number in place of the lists. */
  readonly memberCount?: number;
  readonly [field: string]: unknown;
}

const USER_LISTS = ['admins', 'moderators', 'editors', 'members', 'subscribers', 'banned'] as const;

const isSection = (value: unknown): value is SectionView => isFields(value) && typeof value.id === 'string';

/**
 * Reads a homeserver's reply: all fields as they came, with only user ids and sections in their lists. Raises when it is no room: a
 * closed section that passes for a room would have its key handed out to that room's members.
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

/** Rooms without a key of their own count as in their first epoch. */
export const epochOf = ({ keyEpoch }: { readonly keyEpoch?: unknown }): number => Number(keyEpoch) || 1;

export const isSharedKeyGroup = (room: { type?: unknown; gk?: unknown } | null | undefined): boolean =>
  room?.type === 'group' && room.gk === true;

export const isPublicChannel = ({ type, privacy }: { type?: unknown; privacy?: unknown }): boolean =>
  type === 'channel' && privacy === 'public';

/** A closed section has keys of its own, which only its readers get. */
export const isClosedSection = (room: RoomView, sec: string | null): boolean =>
  secById(room, sec) !== null && !secOpen(room, sec);

/** All participants who may hold the room's keys: the owner first, and nobody who is banned. */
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

/** Raises for a user who isn't in the room. He sees no members, so his text would be sealed for nobody and yet count as sent. */
export function assertInside(room: RoomView, me: string): void {
  if (keyHoldersOf(room).includes(me)) return;
  const code = room.banned?.includes(me) ? 'banned' : 'not-member';
  throw new AppError('Вы не участник этой комнаты', { status: 403, code });
}

/** Everybody whom a message to the room is for, but for its sender. The owner is one of the members. */
export const recipientsOf = (room: RoomView, me: string): string[] =>
  [...new Set([...(room.members ?? []), ...(room.subscribers ?? []), ...(room.admins ?? [])])].filter(
    (user) => user !== me,
  );
