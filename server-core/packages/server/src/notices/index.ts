/** Receipts, invitations, edits, deletions and purges between users. */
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
 * Receipts, invitations, edits, deletions and purges between users, here or on another homeserver. The `route…`
 * operations resolve when the other homeserver has the notice, or when it waits in the outbox. Where something is
 * erased or a period set, they fail if neither is possible.
 */
export type Notices = ReturnType<typeof createNotices>;
