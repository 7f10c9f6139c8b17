/** Relays calls of this server's users, and lists the UDP nodes that help. */
export { type Calls, createCalls } from './calls.ts';
export type { RelayTickets } from './relay-ticket.ts';
export * from './udp-fleet.ts';
