/** The relays of calls. Each runs inside a homeserver, or as a program of its own. */
export * from './calls.ts';
export * from './relay.ts';
export * from './rendezvous.ts';
export * from './start-when-free.ts';
export * from './udp-relay.ts';
