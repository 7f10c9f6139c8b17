/** What the parts of one drive hub work on together. */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import type { HttpClient } from '@tarvesk/platform';
import { Backstop } from './chunks/backstop.ts';
import { Holders } from './chunks/holders.ts';
import { Shares } from './chunks/shares.ts';
import { type DriveSettings, readSettings, TIMING, type Timing } from './constants.ts';
import { Economy } from './economy.ts';
import { DriveClock } from './fleet/drive-clock.ts';
import { DriveSpeeds } from './fleet/drive-speeds.ts';
import { Fleet, type FleetNode } from './fleet/fleet.ts';
import { DriveHomes } from './fleet/homes.ts';
import { createDrivePeers, type Reach } from './fleet/peers.ts';
import { Silence } from './fleet/silence.ts';
import { createNotary } from './inheritance/notary.ts';
import type { OwnerProofNeeds } from './owners/owner-proof.ts';
import { Attribution } from './records/attribution.ts';
import { Catalog } from './records/catalog.ts';
import { HeldForOthers } from './records/held-for-others.ts';
import type { Log } from './types.ts';
import { Workers } from './workers/workers.ts';

export interface DriveHubOptions {
  nodeId?: string;
  version?: string;
  /** Copies of each chunk, until the wallet service says otherwise. */
  rf?: number;
  log?: Log;
  /** Folder of the backstop; none for a node that lends no disk of its own. */
  localDir?: string | undefined;
  localCapBytes?: number;
  publicUrl?: string;
  /** By default the public address counts as set by the operator. */
  reach?: Reach;
  /** The other nodes in the registry. */
  peers?: () => readonly FleetNode[];
  /** The Ed25519 key of a homeserver as hex, as its domain confirms it. */
  serverKey?: OwnerProofNeeds['serverKey'];
  /** The clock by which homeservers' signatures are judged. */
  now?: () => number;
  /** Signs with the node's key, as hex. */
  sign?: ((text: string) => string) | undefined;
  /** Folder of the catalogue and the settings. */
  stateDir?: string | undefined;
  /** False for a hub that only serves its own drives. */
  fleet?: boolean;
  graceMs?: number;
  timing?: Partial<Timing>;
  settings?: Partial<DriveSettings>;
  http?: HttpClient;
}

export type HubState = Readonly<ReturnType<typeof openState>>;

/** `econChanged` hears whether the number of copies is another one now. */
export function openState(options: DriveHubOptions, econChanged: (isRf: boolean) => void) {
  const { nodeId = '', version = '', log = () => {} } = options;
  const timing = { ...TIMING, ...options.timing };
  const settings = { ...readSettings(), ...options.settings };
  if (options.graceMs !== undefined) settings.GRACE_MS = Math.max(0, options.graceMs || 0);
  const publicUrl = (options.publicUrl ?? '').replace(/\/+$/, '');

  const backstop = openBackstop(options, log);
  const nodeStorage = () => ({ capBytes: backstop?.cap ?? 0, usedBytes: backstop?.bytes ?? 0 });
  const besideBackstop = options.localDir && backstop ? dirname(options.localDir) : undefined;
  const stateDir = options.stateDir ?? besideBackstop;
  if (stateDir) mkdirSync(stateDir, { recursive: true });
  const fileIn = (folder: string | undefined, name: string) => folder && join(folder, name);

  const clock = new DriveClock(settings.GRACE_MS, timing);
  const attribution = new Attribution(fileIn(besideBackstop ?? stateDir, 'drive-attr.db'), log);
  const shares = new Shares(backstop?.cap ?? 0);
  const catalog = new Catalog(fileIn(stateDir, 'drive-catalog.db'), log, shares);
  restoreCatalog(catalog, attribution, backstop);
  // After a restart every absent drive is waited for anew.
  const held = new HeldForOthers(fileIn(stateDir, 'drive-held.db'), log);
  for (const id of [...catalog.drives(), ...held.drives()]) clock.see(id);
  const economy = new Economy({
    path: fileIn(stateDir, 'drive-econ.json'),
    rf: options.rf ?? 3,
    offlineMs: settings.OWN_DOWN_SHOW_MS,
    log,
    changed: econChanged,
  });
  const homes = new DriveHomes(fileIn(stateDir, 'drive-homes.json'), log);
  const holders = new Holders();
  const workers = new Workers({ nodeId, version, timing, clock, homes, holders, log, nodeStorage });
  const peers = createDrivePeers({
    reach: options.reach ?? { ownUrl: publicUrl },
    timing,
    isAt: (driveId, endpoint) => fleet.isAt(driveId, endpoint),
    http: options.http,
  });
  const silence = new Silence(fileIn(stateDir, 'drive-silence.json'), log);
  const fleet = new Fleet({
    nodeId,
    publicUrl,
    timing,
    clock,
    workers,
    peers,
    silence,
    homes,
    hasOurs: catalog.hasNamed,
    doubt: catalog.doubt,
    nodes: options.peers ?? (() => []),
  });

  return {
    nodeId,
    version,
    publicUrl,
    startedAt: Date.now(),
    log,
    /** Clients' puts and reads that are being answered. */
    traffic: { waiting: 0 },
    timing,
    settings,
    economy,
    clock,
    workers,
    holders,
    backstop,
    nodeStorage,
    peers,
    fleet,
    silence,
    homes,
    speeds: new DriveSpeeds(),
    shares,
    catalog,
    attribution,
    held,
    notary: createNotary({ nodeId, publicUrl, sign: options.sign, attribution }),
  };
}

/** Chunks that were put just before a crash, or all of them when the catalogue was lost: they are healed from here. */
function restoreCatalog(catalog: Catalog, attribution: Attribution, backstop: Backstop | undefined): void {
  for (const id of attribution.ids()) {
    catalog.restore(id);
    if (!catalog.get(id) && backstop?.has(id)) catalog.set(id, { size: attribution.sizeOf(id), targets: [] });
  }
  catalog.commitSoon();
}

/** A folder that can't be used leaves the node to its drives. */
function openBackstop({ localDir, localCapBytes = 0 }: DriveHubOptions, log: Log): Backstop | undefined {
  if (!localDir) return undefined;
  try {
    return new Backstop(localDir, localCapBytes, log);
  } catch (error) {
    log(`[drive] локальное хранилище недоступно: ${errorMessage(error)}`);
    return undefined;
  }
}
