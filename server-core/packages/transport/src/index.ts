/** The transport of calls and of nodes' traffic. Runs in web pages too, which have no UDP and no tunnel. */

import * as link from '#link';
import type { Links } from './link/types.ts';

export * from './link/types.ts';
export * from './ports.ts';
export * from './srtp.ts';
export * from './stealth/decoy.ts';
export * from './stealth/frame.ts';
export * from './udp-quic/chunks.ts';
export * from './udp-quic/datagram.ts';
export const { connectStealth, createUdpLink, pingNodes }: Links = link;
