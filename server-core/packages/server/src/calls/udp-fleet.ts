/** The UDP call nodes that announce themselves here, and the list of them that clients get. */
import { randomBytes } from 'node:crypto';
import { AppError, BoundedMap } from '@tarvesk/basics';
import { textEqual } from '@tarvesk/crypto/bytes';
import type { HostLookup } from '@tarvesk/platform';
import { REFLECTOR_PORT, UDP_RELAY_PORT } from '@tarvesk/transport';
import { fieldsOf } from '@tarvesk/wire';

/** What the administrator has set for calls over UDP. */
export interface UdpSettings {
  mode: 'off' | 'auto' | 'custom';
  host: string;
  rzPort: number;
  relayPort: number;
  nodeToken?: string;
}

interface UdpNode {
  readonly host: string;
  readonly rzPort: number;
  readonly relayPort: number;
  readonly country: string;
  readonly version: string;
  /** Where the announcement came from. */
  readonly ip: string;
  readonly firstSeen: number;
  readonly lastSeen: number;
}

type UdpClientEntry = Pick<UdpNode, 'host' | 'rzPort' | 'relayPort' | 'country'>;

interface UdpClientSettings {
  /** The first entry, for clients that know one address only. */
  readonly host: string;
  readonly rzPort: number;
  readonly relayPort: number;
  readonly nodes: readonly UdpClientEntry[];
}

export const UDP_NODE_TTL = 150_000;
const MAX_NODES = 10_000;
const AUTO_HOST_TTL = 3_600_000;
/** When no name server has answered, as while the machine's network still starts. */
const AGAIN_MS = 60_000;
const NO_SUCH_NAME: ReadonlySet<unknown> = new Set(['ENOTFOUND', 'ENODATA']);

export const DEFAULT_UDP: UdpSettings = {
  mode: 'auto',
  host: '',
  rzPort: REFLECTOR_PORT,
  relayPort: UDP_RELAY_PORT,
};

export const newNodeToken = (): string => randomBytes(18).toString('base64url');
export const udpNodeId = (host: string, rzPort: number, relayPort: number): string =>
  `${host}:${rzPort}:${relayPort}`;

export const cleanHost = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .slice(0, 120)
    .replace(/[^A-Za-z0-9.:-]/g, '');

const announcedPort = (value: unknown, otherwise: number): number =>
  Math.min(65_535, Math.max(1, Math.trunc(Number(value)) || otherwise));

const listedPort = (value: unknown, otherwise: number): number =>
  Number(value) > 0 ? Number(value) : otherwise;

interface UdpFleetOptions {
  readonly domain: string;
  readonly settings: () => UdpSettings;
  readonly lookup: HostLookup;
  readonly now: () => number;
}

export function createUdpFleet({ domain, settings, lookup, now }: UdpFleetOptions) {
  const udpNodes = new BoundedMap<string, UdpNode>({ max: MAX_NODES });
  let autoHost: string | null = null;
  let lookedUpAt = 0;
  let keptMs = AUTO_HOST_TTL;

  function udpAliveNodes(): UdpNode[] {
    for (const [id, node] of [...udpNodes.entries()]) {
      if (now() - node.lastSeen >= UDP_NODE_TTL) udpNodes.delete(id);
    }
    return [...udpNodes.entries()].map(([, node]) => node).sort((a, b) => b.lastSeen - a.lastSeen);
  }

  async function udpAutoHost(): Promise<string> {
    if (autoHost && now() - lookedUpAt < keptMs) return autoHost;
    lookedUpAt = now();
    const own = `udp.${domain}`;
    try {
      const found = await lookup(own);
      autoHost = found.some(({ family }) => family === 4) ? own : domain;
      keptMs = AUTO_HOST_TTL;
    } catch (error) {
      const isAnswer = NO_SUCH_NAME.has(fieldsOf(error).code);
      autoHost = (!isAnswer && autoHost) || domain;
      keptMs = isAnswer ? AUTO_HOST_TTL : AGAIN_MS;
    }
    return autoHost;
  }

  function udpNodeList(ownHost: string | null): UdpClientEntry[] {
    const { mode, host, rzPort, relayPort } = settings();
    if (mode === 'off') return [];
    const own = { auto: ownHost ?? autoHost ?? `udp.${domain}`, custom: host }[mode] ?? '';
    const candidates = [
      { host: own, rzPort: rzPort || REFLECTOR_PORT, relayPort: relayPort || UDP_RELAY_PORT, country: '' },
      ...udpAliveNodes(),
    ];
    const listed = new Map<string, UdpClientEntry>();
    for (const node of candidates) {
      const id = udpNodeId(node.host, node.rzPort, node.relayPort);
      if (!node.host.trim() || listed.has(id)) continue;
      listed.set(id, {
        host: node.host,
        rzPort: listedPort(node.rzPort, REFLECTOR_PORT),
        relayPort: listedPort(node.relayPort, UDP_RELAY_PORT),
        country: node.country,
      });
    }
    return [...listed.values()];
  }

  function udpClientCfgWith(ownHost: string | null): UdpClientSettings | null {
    const nodes = udpNodeList(ownHost);
    const first = nodes[0];
    return first ? { host: first.host, rzPort: first.rzPort, relayPort: first.relayPort, nodes } : null;
  }

  /** Takes a node's announcement; refuses a caller without the shared token. */
  function announce(body: Record<string, unknown>, ip: string): void {
    const expected = settings().nodeToken ?? '';
    if (!expected || !textEqual(String(body.token ?? ''), expected))
      throw new AppError('bad token', { status: 401 });
    const host = cleanHost(body.host) || ip;
    if (!host) throw new AppError('no host', { status: 400 });
    const rzPort = announcedPort(body.rzPort, REFLECTOR_PORT);
    const relayPort = announcedPort(body.relayPort, UDP_RELAY_PORT);
    const id = udpNodeId(host, rzPort, relayPort);
    udpNodes.set(id, {
      host,
      rzPort,
      relayPort,
      country: String(body.country ?? '')
        .toUpperCase()
        .replace(/[^A-Z]/g, '')
        .slice(0, 2),
      version: String(body.version ?? '').slice(0, 20),
      ip,
      firstSeen: udpNodes.get(id)?.firstSeen ?? now(),
      lastSeen: now(),
    });
  }

  return {
    udpNodes,
    /** The address that "auto" stands for, as far as it is known. */
    knownAutoHost: () => autoHost,
    forgetAutoHost() {
      autoHost = null;
    },
    announce,
    udpAliveNodes,
    udpAutoHost,
    udpClientCfg: async () => udpClientCfgWith(settings().mode === 'custom' ? null : await udpAutoHost()),
    udpClientCfgSync: () => udpClientCfgWith(null),
  };
}

export type UdpFleet = ReturnType<typeof createUdpFleet>;
