/** What the homeserver knows of the distributed drive, and what its users do there through it. */
import { firstOf } from '@tarvesk/basics';
import type { HttpClient } from '@tarvesk/platform';
import { baseAddressOf } from '../config/base-address.ts';
import type { Services } from '../services.ts';
import { createBackupPointers } from './backup-pointers.ts';
import { createFleetChunks } from './chunks.ts';
import { createEndedAccounts } from './ended-accounts.ts';
import { createFleet, type KnownNodes } from './fleet.ts';
import { createFleetHealth } from './health.ts';
import { createNodeRequests, type Speaker } from './node-requests.ts';
import { createPersonalDrives, type ServerPins } from './personal-drives.ts';
import { createPins } from './pins.ts';
import { createChunkRelay } from './relay.ts';
import { createTariff } from './tariff.ts';

export { MIRROR_PATH } from './backup-pointers.ts';
export { type Copies, ENOUGH_COPIES, isAlone, isChunkId } from './chunks.ts';
export { NODE_PATIENCE_MS } from './fleet.ts';
export type { ResolvedPin } from './pins.ts';

const ANSWER_MS = 3000;

interface NodeNeeds extends Pick<Services, 'cfg' | 'now'> {
  http: Pick<HttpClient, 'request'>;
  ddfed: KnownNodes | null;
  speaker?: Speaker;
}

export function openDriveNodes({ cfg, http, ddfed, speaker, now }: NodeNeeds) {
  const fleet = createFleet(cfg, ddfed);
  const ownUrl = baseAddressOf(cfg.resolver, cfg.domain);
  const requests = createNodeRequests({ ...fleet, http, ownUrl, speaker, now });
  const pins = createPins({ fleet, known: ddfed, requests, now });
  /**
   * Whether any node stores chunks. False when all nodes carry only messages; undefined while a silent node may store
   * some.
   */
  async function isThere(): Promise<boolean | undefined> {
    const question = { path: '/drive/stat', timeoutMs: ANSWER_MS };
    let isUnsure = false;
    const found = await firstOf(fleet.keepers(), ANSWER_MS, async (endpoint) => {
      try {
        const { status } = await requests.ask(endpoint, question);
        return status !== 404 || undefined;
      } catch {
        if (endpoint !== fleet.localNode || !fleet.isLocalNodeGuessed) isUnsure = true;
        return undefined;
      }
    });
    return found ?? (isUnsure ? undefined : false);
  }

  return { fleet, requests, chunks: createFleetChunks(requests, fleet), isThere, ...pins };
}

/** The nodes of the distributed drive, and all requests to them. */
export type DriveNodes = ReturnType<typeof openDriveNodes>;

/** The components that all parts of this folder use. */
export interface DirectoryNeeds
  extends Pick<Services, 'cfg' | 'rules' | 'store' | 'intake' | 'federation' | 'now'> {
  http: Pick<HttpClient, 'request'>;
  nodes: DriveNodes;
  serverPins: ServerPins;
}

export function createDriveDirectory(needs: DirectoryNeeds) {
  const tariff = createTariff(needs.cfg, needs.http);
  const relay = createChunkRelay(needs, tariff);
  return {
    tariff,
    pointers: createBackupPointers(needs),
    personal: createPersonalDrives(needs),
    relay,
    clearEnded: createEndedAccounts(needs, relay),
    health: createFleetHealth(needs),
  };
}

export type DriveDirectory = ReturnType<typeof createDriveDirectory>;
