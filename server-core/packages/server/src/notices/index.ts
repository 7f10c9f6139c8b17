/** What travels between users beside messages: receipts, invitations, edits, deletions and purges. */
import { createDeletion } from './deletion.ts';
import { createDeletionNotices } from './deletion-notices.ts';
import { createEdits } from './edits.ts';
import { createPurge } from './purge.ts';
import { createReceiptsInvites } from './receipts-invites.ts';
import { createRouteAway } from './route.ts';
import type { NoticesNeeds } from './types.ts';

export { assertEditable } from './edits.ts';
export { eraseAhead } from './erase-ahead.ts';
export { MAX_MEDIA, MAX_MESSAGES } from './purge.ts';
export { assertNotLost } from './route.ts';
export type * from './types.ts';

export function createNotices(options: NoticesNeeds) {
  const needs = { ...options, routeAway: createRouteAway(options) };
  const deletions = createDeletionNotices(needs);
  return {
    ...createReceiptsInvites(needs),
    ...deletions,
    ...createDeletion(needs, deletions),
    ...createEdits(needs),
    ...createPurge({ ...needs, askToDelete: deletions.askToDelete }),
  };
}

/**
 * Receipts, invitations, edits, deletions and purges between users, here or on another homeserver.
 * The `route…` operations resolve once the notice is delivered, handed over or queued. What erases, or sets a period for
 * erasing, fails when it could be none of these.
 */
export type Notices = ReturnType<typeof createNotices>;
