/** The tree of a room's sections. If it is damaged, by a cycle or a missing parent, a walk through it ends early. */
import type { MaybeRoom, RightsSection } from './types.ts';

/** Sections are nested no deeper than this. One directly under the main chat has depth 1. */
export const SEC_DEPTH = 3;

type SectionId = string | null | undefined;

export const secList = <S extends RightsSection>(room: MaybeRoom<S>): readonly S[] =>
  Array.isArray(room?.sections) ? room.sections.filter(Boolean) : [];

export const secById = <S extends RightsSection>(room: MaybeRoom<S>, id: SectionId): S | null =>
  (id && secList(room).find((section) => section.id === id)) || null;

/** The section, its parent and so on up to the top. */
export function secChain<S extends RightsSection>(room: MaybeRoom<S>, id: SectionId): S[] {
  const chain: S[] = [];
  let section = secById(room, id);
  while (section && !chain.includes(section) && chain.length < SEC_DEPTH + 2) {
    chain.push(section);
    section = secById(room, section.parentId);
  }
  return chain;
}

export const secDepth = (room: MaybeRoom, id: SectionId): number => secChain(room, id).length;

/** The sections directly below `parentId`, in the order in which they are shown. Null is the main chat. */
export const secChildren = <S extends RightsSection>(room: MaybeRoom<S>, parentId: SectionId): S[] =>
  secList(room)
    .filter((section) => (section.parentId ?? null) === (parentId ?? null))
    .sort((a, b) => (a.order ?? 0) - (b.order ?? 0));

/** The ids of the section and of everything below it, its own first. */
export function secSubtree(room: MaybeRoom, id: SectionId): string[] {
  const subtree = new Set(id ? [id] : []);
  let before: number;
  do {
    before = subtree.size;
    for (const section of secList(room)) {
      if (section.parentId && subtree.has(section.parentId)) subtree.add(section.id);
    }
  } while (subtree.size > before);
  return [...subtree];
}

export const sectionsSupported = (room: MaybeRoom): boolean =>
  room?.type === 'channel' || (room?.type === 'group' && room.gk === true);

export const sectionsOn = (room: MaybeRoom): boolean => sectionsSupported(room) && Boolean(room?.sectionsOn);
