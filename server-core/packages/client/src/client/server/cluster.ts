/** Reads the homeserver's configuration document, and lets the user choose a node of its cluster. */
import { errorMessage } from '@tarvesk/basics';
import { fieldsOf, isFields, listOf, nonEmpty, textOr } from '@tarvesk/wire';
import { CONFIG_PATH } from '../net/paths.ts';
import type { Client } from '../types/client.ts';
import type { ClusterNode } from '../types/fields.ts';
import { addressOf, hostOf } from './address.ts';
import { probeConfig, rebaseIfInsecure } from './resolve.ts';
import type { NodePing, ServerChoice, ServerMembers } from './types.ts';

const PING_MS = 2500;
/**
 * Another node is chosen after this many missed pings in a row. A single missed ping may be a short fault of the line.
 */
const FAILS_TO_MOVE = 2;

const byTime = (a: { ms: number | null }, b: { ms: number | null }): number =>
  (a.ms ?? Number.MAX_VALUE) - (b.ms ?? Number.MAX_VALUE);

const isNode = (node: unknown): node is ClusterNode => isFields(node) && typeof node.host === 'string';

export function cluster(c: Client) {
  /** How many pings in a row the chosen node has missed. */
  let fails = 0;

  return {
    rebaseIfInsecure: () => rebaseIfInsecure(c),

    async serverConfig() {
      const config = await c._get(CONFIG_PATH);
      c.relayUrl = nonEmpty(config.relayUrl);
      c.relayUrls = Array.isArray(config.relayUrls) ? config.relayUrls : null;
      const { udp } = config;
      c.server.udpRelay = udp === undefined || (isFields(udp) && udp.host) ? udp : null;
      c.clusterNodes = listOf(config.clusterNodes).filter(isNode);
      return config;
    },

    async serverInfo() {
      const start = performance.now();
      const { config, error } = await c._get(CONFIG_PATH).then(
        (reply) => ({ config: reply, error: null }),
        (failure: unknown) => ({ config: null, error: errorMessage(failure) }),
      );
      const { domain, version, registrationEnabled, requiresInvite, historyRetention, relayUrl } =
        fieldsOf(config);
      return {
        ok: config !== null,
        error,
        ping: Math.round(performance.now() - start),
        ...c.connState(),
        baseUrl: c.baseUrl,
        domain: textOr(domain, '') || (c.userId.split(':')[1] ?? ''),
        version: version ?? null,
        registrationEnabled: Boolean(registrationEnabled),
        requiresInvite: Boolean(requiresInvite),
        historyRetention: historyRetention ?? null,
        relayUrl: relayUrl || null,
      };
    },

    selectServer(host) {
      c.serverChoice = host.trim().toLowerCase();
      fails = 0;
      return c.baseUrl;
    },

    serverChoiceHost: () => c.serverChoice,

    async pingOne(host, timeoutMs = PING_MS) {
      const start = performance.now();
      return (await probeConfig(addressOf(c, host), timeoutMs, 'no-store'))
        ? Math.round(performance.now() - start)
        : null;
    },

    async pingClusterNodes({ timeoutMs = PING_MS } = {}) {
      const pingNode = async ({ host, cc = '', label }: ClusterNode): Promise<NodePing> => ({
        host,
        cc,
        label: label || (host.split('.')[0] ?? '').toUpperCase(),
        ms: await c.pingOne(host, timeoutMs),
      });
      const address = addressOf(c, '');
      const [home, nodes] = await Promise.all([
        c.pingOne('', timeoutMs),
        Promise.all(c.clusterNodes.map(pingNode)),
      ]);
      return {
        home: { host: hostOf(address) || address, ms: home },
        nodes: nodes.sort(byTime),
        choice: c.serverChoice,
      };
    },

    server: {
      async failOver() {
        const chosen = c.serverChoice;
        if (!chosen) return false;
        if ((await c.pingOne(chosen)) !== null) {
          fails = 0;
          return false;
        }
        fails += 1;
        if (fails < FAILS_TO_MOVE) return false;

        const others = c.clusterNodes.filter(({ host }) => host && host !== chosen);
        const pings = await Promise.all(
          others.map(async ({ host }) => ({ host, ms: await c.pingOne(host) })),
        );
        // The user may have picked another node while the nodes were measured. His choice stays.
        if (c.serverChoice !== chosen) return false;
        const [nearest] = pings.filter(({ ms }) => ms !== null).sort(byTime);
        c.selectServer(nearest?.host ?? '');
        // The configuration document only brings new addresses of call relays. If reading it fails, the next connect
        // does it.
        await c.serverConfig().catch(() => {});
        return true;
      },
    },
  } satisfies Partial<ServerMembers> & { server: Partial<ServerChoice> };
}
