/** Tells who may read a section and who owns it. A section is never more open than those above it. */
import { listed } from './listed.ts';
import { secById, secChain } from './section-tree.ts';
import { type MaybeRoom, type MaybeUser, type RightsSection, SEC_ROLES, type SectionRule } from './types.ts';

type SectionId = string | null | undefined;
type MaybeRule = Partial<SectionRule> | null | undefined;

export const ruleOpen = (rule: MaybeRule): boolean => (rule?.minRole || 'member') === 'member';

export function secOpen(room: MaybeRoom, id: SectionId): boolean {
  const chain = secChain(room, id);
  return chain.length > 0 && chain.every((section) => ruleOpen(section.rule));
}

function sectionRank(room: NonNullable<MaybeRoom>, user: string): number {
  if (user === (room.owner || room.creator)) return 3;
  if (listed(room.admins, user)) return 2;
  return listed(room.moderators, user) ? 1 : 0;
}

/**
 * Gives a test whether a participant may read the section, by its rule and those of all sections above. The test is
 * quick, since large rooms run it for every member.
 */
export function sectionAdmits(room: MaybeRoom, id: SectionId): (participant: string) => boolean {
  if (!room) return () => false;
  if (!id) return () => true;
  const chain = secChain(room, id);
  if (chain.length === 0) return () => false;
  const rules = chain.flatMap(({ rule }) => {
    if (!rule || ruleOpen(rule)) return [];
    const minRank = SEC_ROLES.indexOf(rule.minRole ?? 'member');
    return { minRank, allow: new Set(Array.isArray(rule.allow) ? rule.allow : []) };
  });
  return (participant) =>
    rules.every(
      ({ minRank, allow }) =>
        participant === room.owner || sectionRank(room, participant) >= minRank || allow.has(participant),
    );
}

/** Whether the user may read a section. `id` null is the main chat, which all participants read. Nobody reads a deleted section. */
export function canReadSec(room: MaybeRoom, id: SectionId, user: MaybeUser): boolean {
  if (!room || !user || listed(room.banned, user)) return false;
  const takesPart =
    user === room.owner || [room.admins, room.members, room.subscribers].some((list) => listed(list, user));
  return takesPart && sectionAdmits(room, id)(user);
}

export function secOwnList(section: RightsSection | null | undefined): readonly string[] {
  const owners = section?.own ?? section?.owners;
  return Array.isArray(owners) ? owners : [];
}

/** Whether only its owners may write in the section. The sections above it are not looked at. */
export function secWriteOwners(section: RightsSection | null | undefined): boolean {
  if (!section) return false;
  return section.write ? section.write === 'owners' : secOwnList(section).length > 0;
}

/** An owner of a section owns everything below it. */
export const secOwnersOf = (room: MaybeRoom, id: SectionId): string[] => [
  ...new Set(secChain(room, id).flatMap(secOwnList)),
];

/**
 * Whether the user owns the section. Somebody who may no longer read it, such as a removed member, no longer owns it.
 */
export const isSecOwner = (room: MaybeRoom, id: SectionId, user: MaybeUser): boolean =>
  listed(secOwnersOf(room, id), user) && canReadSec(room, id, user);

/** Whether the user may write where only owners do. Null: it is no such section, and the room's rules decide. */
export function secPostAllowed(room: MaybeRoom, id: SectionId, user: MaybeUser): boolean | null {
  if (!secChain(room, id).some(secWriteOwners)) return null;
  return (Boolean(user) && user === room?.owner) || isSecOwner(room, id, user);
}

/** Whether comments are on in the section. The sections below it have switches of their own. */
export const secCommentsOn = (room: MaybeRoom, id: SectionId): boolean =>
  Boolean(secById(room, id)?.comments);
