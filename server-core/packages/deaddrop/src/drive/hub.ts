/** The drive hub of a node: puts its parts together, and has one method for each thing that others ask of it. */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessage, every, type PeriodicJob } from '@tarvesk/basics';
import type { HttpClient } from '@tarvesk/platform';
import type { GuardedUpgrade } from '@tarvesk/service/socket-door';
import { Backstop } from './chunks/backstop.ts';
import { ChunkAccess } from './chunks/chunk-access.ts';
import { CopyKeeper } from './chunks/copy-keeper.ts';
import { Deletions } from './chunks/deletions.ts';
import { Holders } from './chunks/holders.ts';
import { type CoordinateResult, coordinate, type PutOptions } from './chunks/placement.ts';
import { type PullAnswer, type ReplicaAnswer, Replicas } from './chunks/replicas.ts';
import { Shares } from './chunks/shares.ts';
import { type DriveSettings, readSettings, TIMING, type Timing } from './constants.ts';
import { Economy } from './economy.ts';
import { DriveClock } from './fleet/drive-clock.ts';
import { DriveSpeeds } from './fleet/drive-speeds.ts';
import { Fleet, type FleetNode, type GossipDrive } from './fleet/fleet.ts';
import { DriveHomes } from './fleet/homes.ts';
import { createDrivePeers, type Reach } from './fleet/peers.ts';
import { Silence } from './fleet/silence.ts';
import { CopyChecks } from './healing/copy-checks.ts';
import { Healer } from './healing/healer.ts';
import { HealLimits } from './healing/limits.ts';
import { HealStats } from './healing/stats.ts';
import { type DriveHealthDocument, Health } from './health.ts';
import { Inheritance } from './inheritance/inheritance.ts';
import { createNotary, type Notary } from './inheritance/notary.ts';
import { createOwnerProof, type OwnerProof, type OwnerProofNeeds } from './owners/owner-proof.ts';
import {
  type ClearResult,
  Owners,
  type ReconcileOptions,
  type ReconcileResult,
  type ReleaseResult,
} from './owners/owners.ts';
import { Attribution } from './records/attribution.ts';
import { Catalog } from './records/catalog.ts';
import { HeldForOthers } from './records/held-for-others.ts';
import type { HubState } from './state.ts';
import type { Chunk, Log } from './types.ts';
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

export class DriveHub {
  readonly ownerProof: OwnerProof;
  readonly #hub: HubState;
  readonly #access: ChunkAccess;
  readonly #replicas: Replicas;
  readonly #notary: Notary;
  readonly #deletions: Deletions;
  readonly #owners: Owners;
  readonly #healer: Healer;
  readonly #copyChecks: CopyChecks;
  readonly #health: Health;
  readonly #inheritance: Inheritance;
  readonly #silence: Silence;
  readonly #homes: DriveHomes;
  readonly #jobs: readonly PeriodicJob[];

  constructor(options: DriveHubOptions = {}) {
    const { nodeId = '', version = '', log = () => {}, fleet: isFleet = true } = options;
    const timing = { ...TIMING, ...options.timing };
    const settings = { ...readSettings(), ...options.settings };
    if (options.graceMs !== undefined) settings.GRACE_MS = Math.max(0, options.graceMs || 0);
    const publicUrl = (options.publicUrl ?? '').replace(/\/+$/, '');

    const backstop = openBackstop(options, log);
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
      changed: (isRf) => {
        this.#health.forget();
        if (isRf && isFleet) void this.#healer.heal();
      },
    });
    this.#homes = new DriveHomes(fileIn(stateDir, 'drive-homes.json'), log);
    const workers = new Workers({
      nodeId,
      version,
      timing,
      clock,
      homes: this.#homes,
      log,
      nodeStorage: this.#nodeStorage,
    });
    const peers = createDrivePeers({
      reach: options.reach ?? { ownUrl: publicUrl },
      timing,
      http: options.http,
    });
    this.#silence = new Silence(fileIn(stateDir, 'drive-silence.json'), log);
    const fleet = new Fleet({
      nodeId,
      publicUrl,
      timing,
      clock,
      workers,
      peers,
      silence: this.#silence,
      homes: this.#homes,
      hasOurs: catalog.hasNamed,
      doubt: catalog.doubt,
      nodes: options.peers ?? (() => []),
    });

    this.#hub = {
      nodeId,
      version,
      publicUrl,
      startedAt: Date.now(),
      log,
      traffic: { waiting: 0 },
      timing,
      settings,
      economy,
      clock,
      workers,
      holders: new Holders(),
      backstop,
      peers,
      fleet,
      speeds: new DriveSpeeds(),
      shares,
      catalog,
      attribution,
      held,
    };
    this.ownerProof = createOwnerProof({
      serverKey: options.serverKey ?? (() => undefined),
      hasKeyless: attribution.isOwner,
      now: options.now,
    });
    this.#access = new ChunkAccess(this.#hub);
    this.#replicas = new Replicas(this.#hub, this.#access);
    this.#notary = createNotary({ nodeId, publicUrl, sign: options.sign, attribution });
    const copies = new CopyKeeper(this.#hub, this.#access, this.#notary);
    this.#deletions = new Deletions(this.#hub, copies);
    this.#owners = new Owners(this.#hub, this.#deletions);
    this.#healer = new Healer(this.#hub, copies, new HealLimits(settings), new HealStats());
    this.#copyChecks = new CopyChecks(this.#hub, this.#access);
    this.#health = new Health(this.#hub, this.#healer, this.#nodeStorage);
    this.#inheritance = new Inheritance(this.#hub, this.#access, this.#replicas, this.#notary);
    const deletions = every('[drive] deletions', timing.HEAL_MS, () => this.#deletions.look(), { log });
    this.#jobs = isFleet
      ? [
          deletions,
          every('[drive] gossip', timing.FLEET_GOSSIP_MS, () => this.gossip(), { log }),
          every('[drive] heal', timing.HEAL_MS, () => this.heal(), { log }),
          every('[drive] copies', timing.CHECK_MS, () => this.checkCopies(), { log }),
          every('[drive] inherit', timing.INHERIT_MS, () => this.inherit(), { log }),
        ]
      : [deletions];
  }

  get publicUrl(): string {
    return this.#hub.publicUrl;
  }

  /** A storage worker's socket, on the path "/drive/v1". */
  get upgrade(): GuardedUpgrade {
    return this.#hub.workers.upgrade;
  }

  /** Takes a chunk for an owner, and answers for its copies from then on. */
  coordinate = (chunk: Chunk, options: PutOptions = {}): Promise<CoordinateResult> =>
    this.#counted(
      coordinate(
        { ...this.#hub, notary: this.#notary, endOfDeletion: (id) => this.#deletions.endOf(id) },
        chunk,
        options,
      ),
    );

  /** The chunk from this node and its own drives. Throws when one that may have it did not answer. */
  get = async (chunkId: string): Promise<Buffer | undefined> =>
    (await this.#counted(this.#access.get(chunkId)))?.bytes;
  have = (chunkId: string): Promise<boolean> => this.#access.have(chunkId);
  audit = (chunkId: string, offset: number, length: number) => this.#access.audit(chunkId, offset, length);

  acceptReplica = (...replica: Parameters<Replicas['accept']>): Promise<ReplicaAnswer> =>
    this.#replicas.accept(...replica);
  pullReplica = (...replica: Parameters<Replicas['pull']>): Promise<PullAnswer> =>
    this.#replicas.pull(...replica);
  deleteReplica = (id: string, driveId?: string, note?: unknown): Promise<{ ok: boolean }> =>
    this.#replicas.delete(id, driveId, note);

  usage = (owner: string): number => this.#hub.attribution.usage(owner);
  release = (owner: string | readonly string[], ids: readonly string[]): Promise<ReleaseResult> =>
    this.#owners.release(owner, ids);
  reconcile = (
    owner: string | readonly string[],
    keep: ReadonlySet<string>,
    options: ReconcileOptions = { askedAt: Date.now() },
  ): Promise<ReconcileResult> => this.#owners.reconcile(owner, keep, options);
  gcUnclaimed = (graceSec?: number): Promise<ClearResult> => this.#owners.clearUnclaimed(graceSec);

  health = (): Promise<DriveHealthDocument> => this.#health.document();

  stats(): object {
    const { workers, holders, backstop, fleet, catalog, attribution } = this.#hub;
    const entries = [...workers.entries.values()];
    return {
      drives: entries.length,
      totalCapacityBytes: entries.reduce((sum, { capacityBytes }) => sum + capacityBytes, 0),
      totalUsedBytes: entries.reduce((sum, { usedBytes }) => sum + usedBytes, 0),
      chunks: holders.size,
      ...(backstop && { local: { chunks: backstop.count, bytes: backstop.bytes, capBytes: backstop.cap } }),
      fleet: { drives: fleet.entries().length, catalog: catalog.size, owners: attribution.owners },
    };
  }

  /** A message of another node: a reason to ask that node itself. */
  hearGossip = (endpoint: unknown): Promise<void> => this.#hub.fleet.hint(endpoint);
  ownDrives = (): GossipDrive[] => this.#hub.fleet.ownDrives();
  async gossip(): Promise<void> {
    const { fleet, speeds, clock, workers, economy } = this.#hub;
    await fleet.gossip();
    workers.forgetOwn(economy.offlineMs);
    speeds.prune((id) => fleet.isPresent(id) || clock.isKnown(id));
  }

  heal = (): Promise<void> => this.#healer.heal();
  /** Whether drives and other nodes have what they say. */
  checkCopies = (): Promise<void> => this.#copyChecks.run();
  /** Takes over what coordinators have left that are gone for good. */
  inherit = (): Promise<void> => {
    this.#saveSightings();
    return this.#inheritance.run();
  };

  /** The wallet service's document. Whether it changed anything. */
  applyEcon = (document: Readonly<Record<string, unknown>> = {}): boolean =>
    this.#hub.economy.apply(document);
  setRf = (count: number): boolean => this.#hub.economy.setRf(count);
  setOfflineSec = (seconds: number): boolean => this.#hub.economy.setOfflineSec(seconds);

  /** No new work, and no worker keeps the listener open. */
  stop(): void {
    for (const job of this.#jobs) job.stop();
    void this.#healer.stop();
    this.#hub.workers.close();
  }

  /** After it the files hold everything. */
  async close(): Promise<void> {
    this.stop();
    const { peers, attribution, catalog, held } = this.#hub;
    // Ends what healing still waits for.
    peers.close();
    await this.#healer.stop();
    this.#saveSightings();
    await Promise.all([attribution.close(), catalog.close(), held.close()]);
  }

  #saveSightings(): void {
    this.#silence.save();
    this.#homes.save();
  }

  #counted<T>(answer: Promise<T>): Promise<T> {
    const { traffic } = this.#hub;
    traffic.waiting++;
    return answer.finally(() => traffic.waiting--);
  }

  #nodeStorage = (): { capBytes: number; usedBytes: number } => {
    const { backstop } = this.#hub;
    return { capBytes: backstop?.cap ?? 0, usedBytes: backstop?.bytes ?? 0 };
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
