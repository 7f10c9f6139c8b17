/** Refuses a write that would undo what another device has just stored: whoever gets it reads again, and repeats. */
export const CHANGED_MEANWHILE = 'changed-meanwhile';
