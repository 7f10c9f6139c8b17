/** What a user may do with a section. */
import { composerState } from './composer.ts';
import { listed } from './listed.ts';
import { isManager } from './roles.ts';
import { canReadSec, isSecOwner, ruleOpen, secPostAllowed } from './section-access.ts';
import { secById, sectionsOn } from './section-tree.ts';
import type { MaybeRoom, MaybeUser, SectionRule } from './types.ts';

type SectionId = string | null | undefined;

/** Whether the user sees the section in the list. He also sees a locked one if he may read the section above it. */
export function secVisible(room: MaybeRoom, id: SectionId, user: MaybeUser): boolean {
  const section = secById(room, id);
  return section !== null && (!section.parentId || canReadSec(room, section.parentId, user));
}

export const canManageSections = (room: MaybeRoom, user: MaybeUser): boolean =>
  sectionsOn(room) && isManager(room, user);

/** Whether the user may rename the section and switch its comments. */
export const canEditSec = (room: MaybeRoom, id: SectionId, user: MaybeUser): boolean =>
  sectionsOn(room) && (isManager(room, user) || isSecOwner(room, id, user));

/** Whether the user may write into the section. Its owners may even where the room is read-only. */
export function canPostSec(
  room: MaybeRoom,
  id: SectionId,
  user: MaybeUser,
  conversationType?: string,
): boolean {
  if (!canReadSec(room, id, user) || secPostAllowed(room, id, user) === false) return false;
  if (isSecOwner(room, id, user) && !listed(room?.banned, user)) return true;
  return composerState(room, user, conversationType).canPost;
}

export function secRuleLabel(rule: Partial<SectionRule> | null | undefined): string {
  if (ruleOpen(rule)) return 'Все участники';
  const allowed = Array.isArray(rule?.allow) ? rule.allow.length : 0;
  return RULE_LABELS[
    rule?.minRole === 'moderator' || rule?.minRole === 'admin' ? rule.minRole : 'owner'
  ].concat(allowed > 0 ? ` + ${allowed}` : '');
}

const RULE_LABELS = {
  moderator: 'Модераторы и выше',
  admin: 'Админы и владелец',
  owner: 'Только владелец',
};
