/** Windows, tray and bridge of the desktop programs. */
export type * from './types.ts';
