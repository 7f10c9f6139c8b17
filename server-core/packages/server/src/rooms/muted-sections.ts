/** The sections whose posts a user doesn't want to see. Nobody else learns of it. */

import { AppError } from '@tarvesk/basics';
import { entryOf } from '@tarvesk/client/room-rights';
import { withEntry } from './maps.ts';
import type { RoomRecord } from './types.ts';

const SECTION_ID_MAX = 64;
const SEC_OFF_MAX = 200;

export const secOffOf = (room: RoomRecord, user: string): string[] => entryOf(room.secOff, user) ?? [];

export const isSecOff = (room: RoomRecord, sectionId: string | null | undefined, user: string): boolean =>
  Boolean(sectionId) && secOffOf(room, user).some((id) => id === sectionId);

/** Mutes a section for the user, or shows it again. Returns the sections that he has muted. */
export function setSecOff(room: RoomRecord, user: string, sectionId: unknown, off: unknown): string[] {
  if (typeof sectionId !== 'string' || !sectionId || sectionId.length > SECTION_ID_MAX) {
    throw new AppError('Неверная подпапка');
  }
  const others = secOffOf(room, user).filter((id) => id !== sectionId);
  const muted = (off ? [...others, sectionId] : others).slice(-SEC_OFF_MAX);
  room.secOff = withEntry(room.secOff, user, muted.length > 0 ? muted : undefined);
  return muted;
}
