/** The open sockets of this homeserver's users. */
export type { Live } from './live.ts';
