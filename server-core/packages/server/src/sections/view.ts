/** What clients see of a room's sections and of its password lock. */
import { secOpen, secOwnList, sectionsOn, secWriteOwners } from '@tarvesk/client/room-rights';
import type { RoomRecord } from '../rooms/index.ts';
import type { SectionRecord } from './types.ts';

/** Whether a password can close the group on its members' devices. A public group can't have one. */
export const lockSupported = (room: RoomRecord): boolean =>
  room.type === 'group' && room.privacy !== 'public';

export const lockOn = (room: RoomRecord): boolean => lockSupported(room) && Boolean(room.pwLock);

function sectionView(room: RoomRecord, section: SectionRecord) {
  const own = [...secOwnList(section)];
  const ownersOnly = secWriteOwners(section);
  const write: 'owners' | 'all' = ownersOnly ? 'owners' : 'all';
  return {
    id: section.id,
    parentId: section.parentId ?? null,
    meta: section.meta,
    rule: section.rule ?? { minRole: 'member', allow: [] },
    /** The section's own owners. */
    ...(own.length > 0 && { own }),
    // Older clients believe that only the users in `owners` may write. So it is left out where everybody may.
    ...(ownersOnly && { owners: own.length > 0 ? own : [room.owner] }),
    write,
    ...(section.comments && { comments: true }),
    open: secOpen(room, section.id),
    keyEpoch: section.keyEpoch ?? 1,
    keyStale: Boolean(section.keyStale),
    order: section.order ?? 0,
  };
}

export const sectionsView = (room: RoomRecord) => ({
  sectionsOn: sectionsOn(room),
  sections: (room.sections ?? []).map((section) => sectionView(room, section)),
  pwLock: lockOn(room),
  /** How often each user's password was reset. */
  lockReset: room.lockReset ?? {},
  lockReqs: Array.isArray(room.lockReqs) ? room.lockReqs : [],
});
