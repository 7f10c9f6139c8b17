/**
 * The code of a write that was refused since it would undo what another device has just stored. The client reads again and
 * repeats its change.
 */
export const CHANGED_MEANWHILE = 'changed-meanwhile';
