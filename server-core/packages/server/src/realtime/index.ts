/** The live connections of this homeserver's users. */
export type { Live } from './live.ts';
