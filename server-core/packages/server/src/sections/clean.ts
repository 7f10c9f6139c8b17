/** Reading what clients give for a section. Unusable elements of lists are dropped without a word. */
import { SEC_ROLES } from '@tarvesk/client/room-rights';
import { fieldsOf, isFields } from '@tarvesk/wire';
import type { RoomRecord } from '../rooms/index.ts';
import { readersOf } from './readers.ts';
import type { Sealed, SectionRule } from './types.ts';

const CT_MAX = 4096;
const SEC_OWNERS_MAX = 50;

/** Participants only: whoever registered a listed name later, and joined, would read what is not for him. */
const usersFrom = (room: RoomRecord, list: unknown): string[] => {
  const readers = new Set(readersOf(room, null));
  return [...new Set(Array.isArray(list) ? list : [])].filter((user) => readers.has(user));
};

/** null when it is no sealed name. */
export function cleanMeta(value: unknown): Sealed | null {
  if (!isFields(value)) return null;
  const { ct, nonce, epoch } = value;
  if (typeof ct !== 'string' || !ct || ct.length > CT_MAX || typeof nonce !== 'string') return null;
  const rounded = Math.floor(Number(epoch));
  return { ct, nonce, epoch: Number.isFinite(rounded) ? Math.max(1, rounded) : 1 };
}

export function cleanRule(room: RoomRecord, value: unknown): SectionRule {
  const { minRole, allow } = fieldsOf(value);
  return {
    minRole: SEC_ROLES.find((role) => role === minRole) ?? 'member',
    allow: usersFrom(room, allow),
  };
}

export const cleanOwners = (room: RoomRecord, list: unknown): string[] =>
  usersFrom(room, list).slice(0, SEC_OWNERS_MAX);
