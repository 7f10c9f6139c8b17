/**
 * Groups and channels as rules on their record: who may do what, and what each change leaves behind. Nothing here reads
 * or writes anything else but `oldGroupMax`. Refusals are thrown with their text; a refused record may be half changed and
 * is not saved.
 */

export { displayRoomName, entryOf } from '@tarvesk/client/room-rights';
export * from './make-room.ts';
export { withEntry } from './maps.ts';
export * from './marks.ts';
export * from './membership.ts';
export * from './muted-sections.ts';
export * from './name.ts';
export * from './perms.ts';
export * from './reactions.ts';
export * from './role-changes.ts';
export * from './roles.ts';
export * from './room-id.ts';
export * from './settings.ts';
export * from './slow-mode.ts';
export * from './tags.ts';
export type * from './types.ts';
export * from './view.ts';
