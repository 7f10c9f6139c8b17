/** The server side of the transport, for Node.js programs only. */
export * from './stealth/listener.ts';
export * from './stealth/server.ts';
export * from './udp-quic/address.ts';
export { measure } from './udp-quic/ping.ts';
export * from './udp-quic/socket.ts';
