/** Room records as they were last read: every post asks for its room's, which may hold a picture and thousands of names. */
import { isFields } from '@tarvesk/wire';
import type { RoomRecord } from '../../rooms/index.ts';
import { watchChanges } from '../database/change-watch.ts';
import { readJson, type StoreCore } from '../database/core.ts';

const MAX_LENGTH = 64 * 1024 * 1024;

/** A post to a thousand members asks for these lists anew, and callers replace them instead of changing them. */
const SHARED: ReadonlySet<string> = new Set([
  'admins',
  'members',
  'subscribers',
] satisfies (keyof RoomRecord)[]);

/** Texts are shared, so it costs far less than reading the record again. */
function copyOf<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyOf) as T;
  if (!isFields(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, copyOf(field)])) as T;
}

const roomCopyOf = (room: RoomRecord): RoomRecord =>
  Object.fromEntries(
    Object.entries(room).map(([key, field]) => [key, SHARED.has(key) ? field : copyOf(field)]),
  ) as unknown as RoomRecord;

/** Gives the room with this id; callers may change what they get. */
export function createKnownRooms(core: StoreCore): (roomId: string) => RoomRecord | null {
  const known = new Map<string, { room: RoomRecord; length: number }>();
  let total = 0;
  let isChanging = false;

  watchChanges(core, 'rooms_changed', ['rooms'], () => {
    known.clear();
    total = 0;
    if (isChanging) return;
    isChanging = true;
    // Until the running transaction has ended, what it shows may still be taken back.
    queueMicrotask(() => {
      isChanging = false;
    });
  });

  function remember(roomId: string, room: RoomRecord, length: number): void {
    known.set(roomId, { room, length });
    total += length;
    for (const [oldest, entry] of known) {
      if (total <= MAX_LENGTH) break;
      known.delete(oldest);
      total -= entry.length;
    }
  }

  return (roomId) => {
    const held = known.get(roomId);
    if (held) return roomCopyOf(held.room);
    const text = core._get`SELECT data FROM rooms WHERE id = ${roomId}`?.data;
    const room = readJson<RoomRecord | null>(text, null);
    if (!room || isChanging) return room;
    remember(roomId, room, String(text).length);
    return roomCopyOf(room);
  };
}
