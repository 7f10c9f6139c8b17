/** The relays of calls; all run inside a homeserver or as programs of their own. */
export * from './calls.ts';
export * from './relay.ts';
export * from './rendezvous.ts';
export * from './start-when-free.ts';
export * from './udp-relay.ts';
