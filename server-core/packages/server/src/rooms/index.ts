/**
 * The rules of groups and channels: who may do what, and how each change alters the room's record. A refusal is thrown
 * with its text. The record may be half changed then, and must not be saved.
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
