/** Knows the UDP call nodes that announce themselves here, and lists them for clients. */
import { randomBytes } from 'node:crypto';
import { AppError, BoundedMap } from '@tarvesk/basics';
import { textEqual } from '@tarvesk/crypto/bytes';
import type { HostLookup } from '@tarvesk/platform';
import { REFLECTOR_PORT, UDP_RELAY_PORT } from '@tarvesk/transport';
import { fieldsOf } from '@tarvesk/wire';

/** What administrators have set for calls over UDP. */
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
  /** The address from which the announcement came. */
  readonly ip: string;
  readonly firstSeen: number;
  readonly lastSeen: number;
}

type UdpClientEntry = Pick<UdpNode, 'host' | 'rzPort' | 'relayPort' | 'country'>;

interface UdpClientSettings {
  /** The first node once more, for clients that don't read the list `nodes`. */
  readonly host: string;
  readonly rzPort: number;
  readonly relayPort: number;
  readonly nodes: readonly UdpClientEntry[];
}

export const UDP_NODE_TTL = 150_000;
const MAX_NODES = 10_000;
const AUTO_HOST_TTL = 3_600_000;
/**
 * How soon the server looks up its own UDP address again when no name server has answered. The machine's network may
 * still be starting.
 */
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

interface UdpFleetOptions {
  readonly domain: string;
  readonly settings: () => UdpSettings;
  readonly lookup: HostLookup;
  readonly now: () => number;
}

export function createUdpFleet({ domain, settings, lookup, now }: UdpFleetOptions) {
  const udpNodes = new BoundedMap<string, UdpNode>({ max: MAX_NODES, ttlMs: UDP_NODE_TTL, now });
  let autoHost: string | null = null;
  let lookAgainAt = 0;

  const udpAliveNodes = (): UdpNode[] => [...udpNodes.values()].sort((a, b) => b.lastSeen - a.lastSeen);

  async function udpAutoHost(): Promise<string> {
    if (autoHost && now() < lookAgainAt) return autoHost;
    lookAgainAt = now() + AGAIN_MS;
    const own = `udp.${domain}`;
    const found = await lookup(own).catch((error) => (NO_SUCH_NAME.has(fieldsOf(error).code) ? [] : null));
    if (found) {
      autoHost = found.some(({ family }) => family === 4) ? own : domain;
      lookAgainAt = now() + AUTO_HOST_TTL;
    }
    autoHost ??= domain;
    return autoHost;
  }

  /** The settings for calls over UDP, as clients get them. Doesn't wait until the server's own address is looked up. */
  function udpClientCfgSync(): UdpClientSettings | null {
    const { mode, host, rzPort, relayPort } = settings();
    if (mode === 'off') return null;
    const ownHost = mode === 'custom' ? host : (autoHost ?? `udp.${domain}`);
    const own = { host: ownHost, rzPort, relayPort, country: '' };
    const listed = new Map<string, UdpClientEntry>();
    for (const { host, rzPort, relayPort, country } of [own, ...udpAliveNodes()]) {
      const id = udpNodeId(host, rzPort, relayPort);
      if (host && !listed.has(id)) listed.set(id, { host, rzPort, relayPort, country });
    }
    const nodes = [...listed.values()];
    const [first] = nodes;
    return first ? { host: first.host, rzPort: first.rzPort, relayPort: first.relayPort, nodes } : null;
  }

  /** Takes a node's announcement. Refuses a caller without the shared token. */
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
    /** The server's own UDP address, as looked up in the mode "auto". Null before the first lookup. */
    knownAutoHost: () => autoHost,
    forgetAutoHost() {
      autoHost = null;
    },
    announce,
    udpAliveNodes,
    udpAutoHost,
    async udpClientCfg() {
      if (settings().mode === 'auto') await udpAutoHost();
      return udpClientCfgSync();
    },
    udpClientCfgSync,
  };
}

export type UdpFleet = ReturnType<typeof createUdpFleet>;
