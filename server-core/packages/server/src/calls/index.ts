export { type CallRelays, startCallRelays } from './relays.ts';
