export { createRelayHub, type RelayHub } from './call-relay.ts';
export { type ClientHub, createClientHub } from './client-hub.ts';
export { createLive, type LiveSockets } from './live.ts';
export { createRelayTickets } from './relay-ticket.ts';
export { createRepush, repushEveryMs, repushMsFromEnv } from './repush.ts';
