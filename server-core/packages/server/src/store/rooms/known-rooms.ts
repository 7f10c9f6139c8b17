/** Caches the records of rooms. Each post needs one, and it may hold a picture and thousands of names. */
import { isFields } from '@tarvesk/wire';
import type { RoomRecord } from '../../rooms/index.ts';
import { readJson, type StoreCore } from '../database/core.ts';
import { remembering } from '../database/remembering.ts';

const MAX_LENGTH = 64 * 1024 * 1024;

/** Parts that copies of a record share, since they are large. Callers replace them and never change them. */
const SHARED: ReadonlySet<string> = new Set([
  'admins',
  'avatar',
  'members',
  'subscribers',
  'gkJoin',
  'secOff',
] satisfies (keyof RoomRecord)[]);

/** Copies lists and maps, but no texts: that is far faster than reading the record again. */
function copyOf<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyOf) as T;
  if (!isFields(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, copyOf(field)])) as T;
}

const roomCopyOf = (room: RoomRecord): RoomRecord =>
  Object.fromEntries(
    Object.entries(room).map(([key, field]) => [key, SHARED.has(key) ? field : copyOf(field)]),
  ) as unknown as RoomRecord;

/** Gives a copy of the room, which callers may change. */
export function createKnownRooms(core: StoreCore): (roomId: string) => RoomRecord | null {
  const find = remembering(core, {
    name: 'rooms_changed',
    tables: ['rooms'],
    max: MAX_LENGTH,
    sizeOf: ({ length }) => length,
    read(roomId: string) {
      const text = core._get`SELECT data FROM rooms WHERE id = ${roomId}`?.data;
      const room = readJson<RoomRecord | null>(text, null);
      return room && { room, length: String(text).length };
    },
  });
  return (roomId) => {
    const found = find(roomId);
    return found && roomCopyOf(found.room);
  };
}
