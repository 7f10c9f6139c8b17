/**
 * Who may do what in a room, as far as its view tells: a host explains a refusal before it asks. The home server decides,
 * and takes from here what is the same on both sides.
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
