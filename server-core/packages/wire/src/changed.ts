/**
 * The code by which a write is refused that would undo what another device has just stored. The client then reads again
 * and repeats its change.
 */
export const CHANGED_MEANWHILE = 'changed-meanwhile';
