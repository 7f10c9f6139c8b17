/** Who reads the closed sections, and which of them need a new key because somebody no longer does. */
import { ruleOpen, secById, secChain, secOpen, sectionAdmits } from '@tarvesk/client/room-rights';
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

const closedSecs = (room: RoomRecord): SectionRecord[] =>
  (room.sections ?? []).filter(({ id }) => !secOpen(room, id));

export type ClosedReaders = ReadonlyMap<string, ReadonlySet<string>>;

/** Looks only at those who have a role or are listed: a large group may have many closed sections. */
export function closedReadersSnapshot(room: RoomRecord): ClosedReaders {
  const participants = new Set(readersOf(room, null));
  const ranked = [room.owner, ...room.admins, ...(room.moderators ?? [])];
  return new Map(
    closedSecs(room).map(({ id }) => {
      const admits = sectionAdmits(room, id);
      const listed = secChain(room, id).find(({ rule }) => !ruleOpen(rule))?.rule?.allow ?? [];
      const readers = [...ranked, ...listed].filter((user) => participants.has(user) && admits(user));
      return [id, new Set(readers)];
    }),
  );
}

/** Marks the sections that closed or lost a reader since the snapshot; false when no mark is new. */
export function markStaleAfter(room: RoomRecord, before: ClosedReaders): boolean {
  let marked = false;
  for (const [id, readers] of closedReadersSnapshot(room)) {
    const section = secById<SectionRecord>(room, id);
    if (!section || section.keyStale || before.get(id)?.isSubsetOf(readers)) continue;
    section.keyStale = true;
    marked = true;
  }
  return marked;
}
