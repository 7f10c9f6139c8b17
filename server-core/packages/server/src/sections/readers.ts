/** Who reads the closed sections, and which of them need a new key because somebody no longer does. */
import { secOpen, sectionAdmits } from '@tarvesk/client/room-rights';
import type { RoomRecord } from '../rooms/index.ts';
import type { SectionRecord } from './types.ts';

/** null is the main chat. */
export function readersOf(room: RoomRecord, id: string | null | undefined): string[] {
  const taking = new Set([room.owner, ...room.admins, ...room.members, ...room.subscribers]);
  const moderators = (room.moderators ?? []).filter((user) => taking.has(user));
  const banned = new Set(room.banned);
  const admits = sectionAdmits(room, id);
  const candidates = new Set([room.owner, ...room.admins, ...moderators, ...taking]);
  return [...candidates].filter((user) => user && !banned.has(user) && admits(user));
}

export const closedSecs = (room: RoomRecord): SectionRecord[] =>
  (room.sections ?? []).filter(({ id }) => !secOpen(room, id));

export type ClosedReaders = ReadonlyMap<string, ReadonlySet<string>>;

export const closedReadersSnapshot = (room: RoomRecord): ClosedReaders =>
  new Map(closedSecs(room).map(({ id }) => [id, new Set(readersOf(room, id))]));

/** Marks the sections that closed or lost a reader since the snapshot; false when no mark is new. */
export function markStaleAfter(room: RoomRecord, before: ClosedReaders): boolean {
  let marked = false;
  for (const section of closedSecs(room)) {
    if (section.keyStale) continue;
    const now = new Set(readersOf(room, section.id));
    const earlier = before.get(section.id);
    if (earlier?.isSubsetOf(now)) continue;
    section.keyStale = true;
    marked = true;
  }
  return marked;
}
