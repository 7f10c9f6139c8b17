/** Making, changing, moving and deleting sections. The operations that call this decide who may do so. */

import { AppError } from '@tarvesk/basics';
import { SEC_DEPTH, secById, secDepth, secOpen, secSubtree, sectionsOn } from '@tarvesk/client/room-rights';
import { randomHex } from '@tarvesk/crypto/bytes';
import type { Fields } from '@tarvesk/wire';
import type { RoomRecord } from '../rooms/index.ts';
import { cleanMeta, cleanOwners, cleanRule } from './clean.ts';
import type { SectionRecord } from './types.ts';

const SEC_MAX = 100;

const NO_SECTION = 'Подпапка не найдена';
const NO_PARENT = 'Родительская подпапка не найдена';
const TOO_DEEP = `Вложенность — не больше ${SEC_DEPTH} уровней`;

/** The id of a new section. The client may choose it, since it seals the section's name for this id. */
const newSecId = ({ sections = [] }: RoomRecord, chosen: unknown): string =>
  typeof chosen === 'string' && /^s[0-9a-f]{12}$/.test(chosen) && !sections.some(({ id }) => id === chosen)
    ? chosen
    : `s${randomHex(6)}`;

/** The name under which the store keeps a closed section's wrapped keys, as if it were a room. */
export const secKeyRoom = (roomId: string, sectionId: string): string => `${roomId}/${sectionId}`;

const writeMode = (value: unknown): SectionRecord['write'] =>
  value === 'owners' || value === 'all' ? value : undefined;

const existing = (room: RoomRecord, id: unknown, refusal: string): SectionRecord => {
  const section = typeof id === 'string' ? secById<SectionRecord>(room, id) : null;
  if (!section) throw new AppError(refusal);
  return section;
};

/** Makes a section. A closed one has no key yet: the first one who writes there makes it. */
export function createSection(room: RoomRecord, given: Fields, now: number): SectionRecord {
  if (!sectionsOn(room)) throw new AppError('Подпапки в этой группе выключены');
  const sections = room.sections ?? [];
  if (sections.length >= SEC_MAX) throw new AppError(`Не больше ${SEC_MAX} подпапок`);
  const parentId = given.parentId ? existing(room, given.parentId, NO_PARENT).id : null;
  if (secDepth(room, parentId) >= SEC_DEPTH) throw new AppError(TOO_DEEP);
  const meta = cleanMeta(given.meta);
  if (!meta) throw new AppError('Нет названия подпапки');

  const owners = cleanOwners(given.owners);
  const write = writeMode(given.write);
  const section: SectionRecord = {
    id: newSecId(room, given.id),
    parentId,
    meta,
    rule: cleanRule(given.rule),
    keyEpoch: 1,
    keyStale: false,
    order: now,
    createdAt: now,
    ...(owners.length > 0 && { owners }),
    ...(Boolean(given.comments) && { comments: true }),
    ...(write && { write }),
  };
  room.sections = [...sections, section];
  section.keyStale = !secOpen(room, section.id);
  return section;
}

const heightOf = (room: RoomRecord, id: string): number =>
  Math.max(...secSubtree(room, id).map((below) => secDepth(room, below))) - secDepth(room, id) + 1;

function moveSection(room: RoomRecord, section: SectionRecord, target: unknown): void {
  if ((target || null) === (section.parentId ?? null)) return;
  if (target) {
    const parent = existing(room, target, NO_PARENT);
    if (secSubtree(room, section.id).includes(parent.id)) {
      throw new AppError('Нельзя переложить подпапку внутрь неё самой');
    }
    if (secDepth(room, parent.id) + heightOf(room, section.id) > SEC_DEPTH) throw new AppError(TOO_DEEP);
    section.parentId = parent.id;
  } else {
    section.parentId = null;
  }
}

/** Changes the given fields. A null `rule` opens the section, and a null `parentId` moves it to the top. */
export function updateSection(room: RoomRecord, id: unknown, patch: Fields): SectionRecord {
  const section = existing(room, id, NO_SECTION);
  if ('meta' in patch) {
    const meta = cleanMeta(patch.meta);
    if (!meta) throw new AppError('Неверное название');
    section.meta = meta;
  }
  if ('rule' in patch) section.rule = cleanRule(patch.rule);
  if ('owners' in patch) {
    const owners = cleanOwners(patch.owners);
    if (owners.length > 0) section.owners = owners;
    else delete section.owners;
  }
  if ('comments' in patch) {
    if (patch.comments) section.comments = true;
    else delete section.comments;
  }
  section.write = writeMode(patch.write) ?? section.write;
  if ('order' in patch && Number.isFinite(Number(patch.order))) section.order = Number(patch.order);
  if ('parentId' in patch) moveSection(room, section, patch.parentId);
  return section;
}

/** Gives the ids of the section and of all below it. */
export function deleteSection(room: RoomRecord, id: unknown): string[] {
  const gone = secSubtree(room, existing(room, id, NO_SECTION).id);
  room.sections = (room.sections ?? []).filter((section) => !gone.includes(section.id));
  return gone;
}
