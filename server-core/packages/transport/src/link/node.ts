export { connectStealth } from '../stealth/client.ts';
export { createUdpLink } from '../udp-quic/link.ts';
export { pingNodes } from '../udp-quic/ping.ts';
