/** At which node a personal drive, or a node named by its id, can be reached now. */
import { webEndpoint } from '@tarvesk/network';
import { BoundedMap, isLocalUrl } from '@tarvesk/platform';
import { asText, isFields, listOf } from '@tarvesk/wire';
import type { Fleet, KnownNodes } from './fleet.ts';
import type { NodeRequests } from './node-requests.ts';

const HEALTH_MS = 3000;
const GOSSIP_MS = 4000;
const FRESH_MS = 60_000;
const MAX_KEPT = 20_000;

export interface ResolvedPin {
  endpoint: string;
  /** Unknown when the drive's node did not tell. */
  nodeId: string | undefined;
  kind: 'node' | 'drive';
  /** The drive's free bytes; 0 for a node. */
  free: number;
  /** When this was last confirmed. */
  at: number;
}

interface DrivePlace {
  endpoint: string;
  nodeId: string | undefined;
  free: number;
  at: number;
}

export interface PinResolver {
  /** Undefined when nobody has ever told of it. `pin` is in lower case. */
  resolvePin(pin: string): Promise<ResolvedPin | undefined>;
}

interface PinNeeds {
  fleet: Fleet;
  known: Pick<KnownNodes, 'nodes'> | null;
  requests: NodeRequests;
  now: () => number;
}

export function createPins({ fleet, known, requests, now }: PinNeeds): PinResolver {
  const nodes = new BoundedMap<string, { endpoint: string; at: number }>({ max: MAX_KEPT, now });
  const drives = new BoundedMap<string, DrivePlace>({ max: MAX_KEPT, now });
  let refreshing: Promise<void> | undefined;

  const isFresh = (seen: { at: number } | undefined): boolean =>
    seen !== undefined && Math.abs(now() - seen.at) < FRESH_MS;

  async function askNode(endpoint: string): Promise<string | undefined> {
    try {
      const health = await requests.askJson(endpoint, { path: '/dd/health', timeoutMs: HEALTH_MS });
      const nodeId = asText(health.nodeId).toLowerCase();
      if (!nodeId) return undefined;
      nodes.set(nodeId, { endpoint, at: now() });
      return nodeId;
    } catch {
      return undefined;
    }
  }

  /** A node may name its public address, but not send our chunks to somebody on this network. */
  function placeOf(claimed: unknown, asked: string): string {
    const endpoint = webEndpoint(claimed);
    if (!endpoint) return asked;
    return fleet.all().includes(endpoint) || !isLocalUrl(endpoint) ? endpoint : asked;
  }

  async function askDrives(asked: string): Promise<void> {
    const nodeId = await askNode(asked);
    try {
      const answer = await requests.askJson(asked, {
        method: 'POST',
        path: '/drive/gossip',
        headers: { 'content-type': 'application/json' },
        body: '{}',
        timeoutMs: GOSSIP_MS,
      });
      const endpoint = placeOf(answer.endpoint, asked);
      for (const drive of listOf(answer.drives)) {
        if (!isFields(drive) || typeof drive.driveId !== 'string' || !drive.driveId) continue;
        const free = Number(drive.free) || 0;
        drives.set(drive.driveId.toLowerCase(), { endpoint, nodeId, free, at: now() });
      }
    } catch {
      // Its drives stay where they were last seen.
    }
  }

  function refreshDrives(): Promise<void> {
    refreshing ??= Promise.all(fleet.all().map(askDrives))
      .then(() => {})
      .finally(() => {
        refreshing = undefined;
      });
    return refreshing;
  }

  async function nodeOf(pin: string): Promise<string | undefined> {
    const live = known?.nodes.find(({ relayId }) => relayId.toLowerCase() === pin);
    if (live) return live.endpoint.replace(/\/+$/, '');
    if (!isFresh(nodes.get(pin))) await Promise.all(fleet.all().map(askNode));
    return nodes.get(pin)?.endpoint;
  }

  return {
    async resolvePin(pin) {
      if (!pin) return undefined;
      // A drive whose place is known is no node: that saves asking all of them.
      if (!isFresh(drives.get(pin))) {
        const endpoint = await nodeOf(pin);
        if (endpoint)
          return { endpoint, nodeId: pin, kind: 'node', free: 0, at: nodes.get(pin)?.at ?? now() };
        await refreshDrives();
      }
      const place = drives.get(pin);
      return place && { kind: 'drive', ...place };
    },
  };
}
