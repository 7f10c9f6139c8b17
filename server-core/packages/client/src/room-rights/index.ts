/**
 * Rights in a room, read from its view. The room's homeserver decides by the same functions, so host apps can explain
 * beforehand what it would refuse.
 */
export * from './composer.ts';
export { entryOf } from './listed.ts';
export * from './members.ts';
export * from './names.ts';
export * from './perms.ts';
export { canEditAny, isEditor, isManager, isModerator, type Role, rankOf, roleOf } from './roles.ts';
export * from './section-access.ts';
export * from './section-tree.ts';
export * from './sections.ts';
export * from './tags.ts';
export * from './types.ts';
