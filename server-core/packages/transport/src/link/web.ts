/** Web pages have neither raw TLS nor UDP: their calls go over the relays' WebSockets. */
import type { ConnectStealth, CreateUdpLink, PingNodes } from './types.ts';

export const connectStealth: ConnectStealth = () =>
  Promise.reject(new Error('stealth-туннель недоступен в этой сборке'));

export const createUdpLink: CreateUdpLink | null = null;

export const pingNodes: PingNodes = async (nodes) => nodes.map((node) => ({ ...node, rtt: null }));
