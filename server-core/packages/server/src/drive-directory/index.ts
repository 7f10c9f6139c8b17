/** What the homeserver knows of the distributed drive, and what its users do there through it. */
import type { HttpClient } from '@tarvesk/platform';
import { baseAddressOf } from '../http/documents/discovery.ts';
import type { Services } from '../services.ts';
import { type BackupPointers, createBackupPointers } from './backup-pointers.ts';
import { createFleetChunks, type FleetChunks } from './chunks.ts';
import { createFleet, type Fleet, type KnownNodes } from './fleet.ts';
import { createFleetHealth } from './health.ts';
import { createNodeRequests, type NodeRequests, type Speaker } from './node-requests.ts';
import { createPersonalDrives, type PersonalDrives, type ServerPins } from './personal-drives.ts';
import { createPins, type PinResolver } from './pins.ts';
import { type ChunkRelay, createChunkRelay } from './relay.ts';
import { createTariff, type TariffCache } from './tariff.ts';

export type { FleetChunks } from './chunks.ts';
export { isChunkId, MAX_CHUNK_BYTES } from './chunks.ts';
export type { Fleet } from './fleet.ts';
export type { NodeRequests } from './node-requests.ts';
export type { ServerPins } from './personal-drives.ts';
export type { PinResolver, ResolvedPin } from './pins.ts';

/** The nodes, and how to reach them. */
export interface DriveNodes extends PinResolver {
  readonly fleet: Fleet;
  readonly requests: NodeRequests;
  readonly chunks: FleetChunks;
  /** False for a server that knows no node, and has none beside it. */
  isThere(): Promise<boolean>;
}

const LOCAL_MS = 3000;

interface NodeNeeds extends Pick<Services, 'cfg' | 'now'> {
  http: Pick<HttpClient, 'request'>;
  ddfed: KnownNodes | null;
  speaker?: Speaker;
}

export function openDriveNodes({ cfg, http, ddfed, speaker, now }: NodeNeeds): DriveNodes {
  const fleet = createFleet(cfg, ddfed);
  const ownUrl = baseAddressOf(cfg.resolver, cfg.domain);
  const requests = createNodeRequests({ ...fleet, http, ownUrl, speaker, now });
  const pins = createPins({ fleet, known: ddfed, requests, now });
  async function isThere(): Promise<boolean> {
    if (!fleet.isLocalNodeGuessed || fleet.all().length > 1) return true;
    const question = { path: '/drive/stat', timeoutMs: LOCAL_MS };
    return requests.askJson(fleet.localNode, question).then(
      () => true,
      () => false,
    );
  }

  return { fleet, requests, chunks: createFleetChunks(requests), isThere, ...pins };
}

interface DirectoryNeeds extends Pick<Services, 'cfg' | 'rules' | 'store' | 'intake' | 'federation' | 'now'> {
  http: Pick<HttpClient, 'request'>;
  nodes: DriveNodes;
  serverPins: ServerPins;
}

export interface DriveDirectory {
  readonly tariff: TariffCache;
  readonly pointers: BackupPointers;
  readonly personal: PersonalDrives;
  readonly relay: ChunkRelay;
  readonly health: ReturnType<typeof createFleetHealth>;
}

export function createDriveDirectory({ nodes, http, ...needs }: DirectoryNeeds): DriveDirectory {
  const tariff = createTariff(needs.cfg, http);
  const shared = { ...needs, ...nodes, pins: nodes, tariff };
  return {
    tariff,
    pointers: createBackupPointers(needs),
    personal: createPersonalDrives(shared),
    relay: createChunkRelay(shared),
    health: createFleetHealth(shared),
  };
}
