/** Who reads closed sections, and which sections need a new key because a reader is gone. */
import { ruleOpen, secById, secChain, secOpen, sectionAdmits } from '@tarvesk/client/room-rights';
import type { RoomRecord } from '../rooms/index.ts';
import type { SectionRecord } from './types.ts';

/** The people who read a section. Null stands for the room's main chat. */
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

/** Who reads each closed section. Only people with a role or in a section's list can, so nobody else is checked. */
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

/** Marks the keys of sections that were closed or have lost a reader since `before`. False when no mark is new. */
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
