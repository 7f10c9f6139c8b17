/** Asks the homeserver for all that calls need to meet: relay addresses, tickets and UDP nodes. */
import { pingNodes, REFLECTOR_PORT, UDP_RELAY_PORT, type UdpNode } from '@tarvesk/transport';
import { addressIn, CLIENT, type Fields, isFields, listOf, nonEmpty, textOr, textsOf } from '@tarvesk/wire';
import { pause } from '../../util/timers.ts';
import { statusOf } from '../net/request-error.ts';
import { hostOf } from '../server/address.ts';
import type { Client } from '../types/client.ts';
import type { CallMembers, Calls } from './types.ts';

const PING_MS = 800;
/** When the homeserver is asked for a ticket, until an answer comes. On a bad line a request may get lost. */
const TICKET_TRIES_MS = [0, 1000, 2500];

/** Whether a host can be used. An address with a colon is IPv6, which the UDP services don't speak. */
const isUsable = (host: unknown): host is string => typeof host === 'string' && /^[^:]{1,253}$/.test(host);

const nodesOf = (nodes: unknown): UdpNode[] =>
  listOf(nodes).filter((node): node is UdpNode & Fields => isFields(node) && isUsable(node.host));

const atNode = (host: string, rzPort: unknown, relayPort: unknown) => ({
  reflect: host,
  reflectPort: Number(rzPort) || REFLECTOR_PORT,
  relay: { host, port: Number(relayPort) || UDP_RELAY_PORT },
});

export function callRelays(c: Client) {
  async function askTicket(callId: string): Promise<string | null> {
    try {
      const { ticket } = await c._post(`${CLIENT}relay-ticket`, { callId });
      return nonEmpty(ticket);
    } catch (error) {
      // There is no ticket: the homeserver is older and gives none, or the host app's call id has another form.
      if ([400, 404].includes(statusOf(error) ?? 0)) return null;
      throw error;
    }
  }

  return {
    async ensureRelay() {
      await c.serverConfig().catch(() => {});
      return c.relayUrl;
    },

    async relayTicket(callId) {
      let isAnswered = false;
      const tries = TICKET_TRIES_MS.map(async (ms) => {
        if (ms > 0) await pause(ms);
        if (isAnswered) return null;
        const ticket = await askTicket(callId);
        isAnswered = true;
        return ticket;
      });
      return Promise.any(tries).catch(() => null);
    },

    calls: {
      relays() {
        const own = `${c.baseUrl.replace(/^http/, 'ws')}/_tarvesk/relay`;
        const named = textsOf(c.relayUrls ?? [textOr(c.relayUrl, '')]).map((address) => address.trim());
        return [...new Set([own, ...named.filter(addressIn)])];
      },

      udpSettings() {
        const { udpRelay } = c.server;
        if (udpRelay === undefined) {
          const host = hostOf(c.baseUrl);
          return isUsable(host) ? { ...atNode(host, 0, 0), nodes: null } : null;
        }
        if (!udpRelay) return null;
        const nodes = nodesOf(udpRelay.nodes);
        const { host, rzPort, relayPort } = isUsable(udpRelay.host) ? udpRelay : (nodes[0] ?? {});
        return isUsable(host) ? { ...atNode(host, rzPort, relayPort), nodes } : null;
      },

      async fastestUdp(settings) {
        const nodes = settings?.nodes ?? [];
        if (!settings || nodes.length < 2) return settings;
        try {
          const [fastest] = await pingNodes(nodes, { timeoutMs: PING_MS });
          if (!fastest) return settings;
          return { ...settings, ...atNode(fastest.host, fastest.rzPort, fastest.relayPort) };
        } catch {
          // Without measurements the homeserver's first node is used.
          return settings;
        }
      },
    },
  } satisfies Partial<CallMembers> & { calls: Partial<Calls> };
}
