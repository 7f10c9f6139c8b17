/** The open sockets of this homeserver's users. */
export type { Live, RelayTickets } from './types.ts';
