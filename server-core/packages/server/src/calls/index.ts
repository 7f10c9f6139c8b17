/** Calls of this server's users: who may join a relay, the relays themselves, and the UDP nodes that help. */
export { type Calls, createCalls } from './calls.ts';
export type { RelayTickets } from './relay-ticket.ts';
export * from './udp-fleet.ts';
