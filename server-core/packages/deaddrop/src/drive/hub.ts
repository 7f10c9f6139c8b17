import { every, type PeriodicJob } from '@tarvesk/basics';
import type { GuardedUpgrade } from '@tarvesk/service/socket-door';
import { type ChunkAccess, createChunkAccess } from './chunks/chunk-access.ts';
import { createCopyKeeper } from './chunks/copy-keeper.ts';
import { createDeletions } from './chunks/deletions.ts';
import { coordinate, type PutOptions } from './chunks/placement.ts';
import { createReplicas, type Replicas } from './chunks/replicas.ts';
import type { GossipDrive } from './fleet/fleet.ts';
import { createCopyChecks } from './healing/copy-checks.ts';
import { createHealer } from './healing/healer.ts';
import { createHealth } from './health.ts';
import { createInheritance } from './inheritance/inheritance.ts';
import { createNotary } from './inheritance/notary.ts';
import { createOwnerProof } from './owners/owner-proof.ts';
import { createOwners, type ReconcileOptions } from './owners/owners.ts';
import { type DriveHubOptions, openState } from './state.ts';
import type { Chunk } from './types.ts';

/** Everything that the hub works with. */
function assemble(options: DriveHubOptions) {
  const isFleet = options.fleet ?? true;
  const hub = openState(options, (isRf) => {
    health.forget();
    if (isRf && isFleet) void healer.heal();
  });
  const ownerProof = createOwnerProof({
    serverKey: options.serverKey ?? (() => undefined),
    hasKeyless: hub.attribution.isOwner,
    now: options.now,
  });
  const access = createChunkAccess(hub);
  const replicas = createReplicas(hub, access);
  const notary = createNotary({ ...hub, sign: options.sign });
  const copies = createCopyKeeper(hub, access, notary);
  const deletions = createDeletions(hub, copies);
  const owners = createOwners(hub, deletions);
  const healer = createHealer(hub, copies);
  const checkCopies = createCopyChecks(hub, access);
  const health = createHealth(hub, healer);
  const inherit = createInheritance(hub, access, replicas, notary);
  const parts = { ownerProof, access, replicas, notary, deletions, owners, healer, checkCopies, health };
  return { ...hub, ...parts, inherit, isFleet };
}

export class DriveHub {
  readonly #hub: ReturnType<typeof assemble>;
  readonly #jobs: readonly PeriodicJob[];

  constructor(options: DriveHubOptions = {}) {
    this.#hub = assemble(options);
    const { timing, log, deletions, isFleet } = this.#hub;
    const looks = every('[drive] deletions', timing.HEAL_MS, () => deletions.look(), { log });
    this.#jobs = isFleet
      ? [
          looks,
          every('[drive] gossip', timing.FLEET_GOSSIP_MS, () => this.gossip(), { log }),
          every('[drive] heal', timing.HEAL_MS, () => this.heal(), { log }),
          every('[drive] copies', timing.CHECK_MS, () => this.checkCopies(), { log }),
          every('[drive] inherit', timing.INHERIT_MS, () => this.inherit(), { log }),
        ]
      : [looks];
  }

  get ownerProof() {
    return this.#hub.ownerProof;
  }

  get publicUrl(): string {
    return this.#hub.publicUrl;
  }

  /** A storage worker's socket, on the path "/drive/v1". */
  get upgrade(): GuardedUpgrade {
    return this.#hub.workers.upgrade;
  }

  /** Takes a chunk for an owner, and answers for its copies from then on. */
  coordinate = (chunk: Chunk, options: PutOptions = {}) =>
    this.#counted(coordinate(this.#hub, chunk, options));

  /** The chunk from this node and its own drives. Throws when one that may have it did not answer. */
  get = async (chunkId: string): Promise<Buffer | undefined> =>
    (await this.#counted(this.#hub.access.get(chunkId)))?.bytes;
  have = (chunkId: string): Promise<boolean> => this.#hub.access.have(chunkId);
  audit = (...part: Parameters<ChunkAccess['audit']>) => this.#hub.access.audit(...part);

  acceptReplica = (...replica: Parameters<Replicas['accept']>) => this.#hub.replicas.accept(...replica);
  pullReplica = (...replica: Parameters<Replicas['pull']>) => this.#hub.replicas.pull(...replica);
  deleteReplica = (id: string, driveId?: string, note?: unknown): Promise<{ ok: boolean }> =>
    this.#hub.replicas.delete(id, driveId, note);

  usage = (owner: string): number => this.#hub.attribution.usage(owner);
  release = (owner: string | readonly string[], ids: readonly string[]) =>
    this.#hub.owners.release(owner, ids);
  reconcile = (
    owner: string | readonly string[],
    keep: ReadonlySet<string>,
    options: ReconcileOptions = { askedAt: Date.now() },
  ) => this.#hub.owners.reconcile(owner, keep, options);
  gcUnclaimed = (graceSec?: number) => this.#hub.owners.clearUnclaimed(graceSec);

  health = () => this.#hub.health.document();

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

  heal = (): Promise<void> => this.#hub.healer.heal();
  /** Whether drives and other nodes have what they say. */
  checkCopies = (): Promise<void> => this.#hub.checkCopies();
  /** Takes over what coordinators have left that are gone for good. */
  inherit = (): Promise<void> => {
    this.#saveSightings();
    return this.#hub.inherit();
  };

  /** The wallet service's document. Whether it changed anything. */
  applyEcon = (document: Readonly<Record<string, unknown>> = {}): boolean =>
    this.#hub.economy.apply(document);
  setRf = (count: number): boolean => this.#hub.economy.setRf(count);
  setOfflineSec = (seconds: number): boolean => this.#hub.economy.setOfflineSec(seconds);

  /** No new work, and no worker keeps the listener open. */
  stop(): void {
    for (const job of this.#jobs) job.stop();
    void this.#hub.healer.stop();
    this.#hub.workers.close();
  }

  /** After it the files hold everything. */
  async close(): Promise<void> {
    this.stop();
    const { peers, attribution, catalog, held } = this.#hub;
    // Ends what healing still waits for.
    peers.close();
    await this.#hub.healer.stop();
    this.#saveSightings();
    await Promise.all([attribution.close(), catalog.close(), held.close()]);
  }

  #saveSightings(): void {
    this.#hub.silence.save();
    this.#hub.homes.save();
  }

  #counted<T>(answer: Promise<T>): Promise<T> {
    const { traffic } = this.#hub;
    traffic.waiting++;
    return answer.finally(() => traffic.waiting--);
  }
}
