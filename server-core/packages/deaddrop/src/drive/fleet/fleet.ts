/** The drives of all nodes: our own by their sockets, the others by what their nodes tell. */
import { inParallel, within } from '@tarvesk/platform';
import { MAX_FREE_BYTES, MAX_GOSSIP_DRIVES, type Timing } from '../constants.ts';
import { type FleetCandidate, isDriveId, sizeOf, textOf } from '../types.ts';
import type { WorkerEntry, Workers } from '../workers/workers.ts';
import { networkPart } from './addresses.ts';
import type { DriveClock } from './drive-clock.ts';
import type { DrivePeers } from './peers.ts';
import type { Silence } from './silence.ts';

/** One drive in a gossip message. */
export interface GossipDrive {
  driveId: string;
  cap: number;
  used: number;
  free: number;
  version: string;
  /** The network only: who reads the message need not find the volunteer. */
  addr: string;
  zone: string;
  maintUntil?: number;
}

interface FleetDrive {
  endpoint: string;
  cap: number;
  used: number;
  lastSeen: number;
  version: string;
  zone: string;
  addr: string;
}

export interface FleetNeeds {
  publicUrl: string;
  timing: Timing;
  clock: DriveClock;
  workers: Workers;
  peers: DrivePeers;
  silence: Silence;
  /** Addresses of the other nodes of the registry: only they are listened to. */
  peerUrls: () => readonly string[];
}

const ASKED_AT_ONCE = 8;

export const withoutSlashes = (url: string): string => url.replace(/\/+$/, '');

const freeOf = (cap: number, used: number): number => Math.min(MAX_FREE_BYTES, Math.max(0, cap - used));

export class Fleet {
  readonly #needs: FleetNeeds;
  readonly #drives = new Map<string, FleetDrive>();
  /** Nodes that are being asked because they told something. */
  readonly #asking = new Map<string, Promise<void>>();

  constructor(needs: FleetNeeds) {
    this.#needs = needs;
  }

  /** How long the node has told us nothing. */
  silenceOf = (endpoint: string): number => this.#needs.silence.of(withoutSlashes(endpoint));

  /** What this node tells the others. */
  ownDrives(): GossipDrive[] {
    return this.#needs.workers.live().map(({ driveId, capacityBytes: cap, usedBytes: used, ...entry }) => {
      const maintUntil = this.#needs.clock.maintenanceEnd(driveId);
      return {
        driveId,
        cap,
        used,
        free: Math.max(0, cap - used),
        version: entry.version,
        addr: networkPart(entry.addr),
        zone: entry.zone,
        ...(maintUntil > 0 && { maintUntil }),
      };
    });
  }

  /** The live fleet, own drives first. */
  entries(now = Date.now()): FleetCandidate[] {
    const { workers, peers, timing } = this.#needs;
    const entries = workers.live().map(this.#ownEntry);
    for (const [id, { endpoint, cap, used, lastSeen, zone, addr }] of this.#drives) {
      if (workers.liveOne(id) || now - lastSeen > timing.FLEET_STALE_MS) continue;
      const isSilent = peers.isSilent(endpoint);
      entries.push({ id, free: freeOf(cap, used), endpoint, local: false, zone, addr, isSilent });
    }
    return entries;
  }

  #ownEntry = ({
    driveId,
    capacityBytes,
    usedBytes,
    zone,
    addr,
    silentUntil,
  }: WorkerEntry): FleetCandidate => ({
    id: driveId,
    free: freeOf(capacityBytes, usedBytes),
    endpoint: this.#needs.publicUrl,
    local: true,
    zone,
    addr,
    isSilent: silentUntil > Date.now(),
  });

  isPresent = (driveId: string): boolean =>
    this.#drives.has(driveId) || this.#needs.workers.entries.has(driveId);

  /** What a node itself has answered about its drives. */
  ingestGossip(endpoint: string, drives: readonly unknown[], now = Date.now()): void {
    const { publicUrl, workers, clock, silence, timing } = this.#needs;
    const url = withoutSlashes(endpoint);
    if (!url || url === publicUrl) return;
    silence.heard(url, now);
    for (const item of drives.slice(0, MAX_GOSSIP_DRIVES)) {
      const drive = Object(item) as Readonly<Record<string, unknown>>;
      if (!isDriveId(drive.driveId)) continue;
      const id = drive.driveId.toLowerCase();
      // What is connected here, we know better.
      if (workers.entries.has(id)) continue;
      const known = this.#drives.get(id);
      // Else any node could draw another's chunks by naming its drives.
      if (known && known.endpoint !== url && now - known.lastSeen <= timing.FLEET_STALE_MS) continue;
      this.#drives.set(id, {
        endpoint: url,
        cap: sizeOf(drive.cap),
        used: sizeOf(drive.used),
        lastSeen: now,
        version: textOf(drive.version, 32),
        zone: textOf(drive.zone, 48),
        addr: textOf(drive.addr, 64),
      });
      clock.setMaintenance(id, drive.maintUntil, now);
      clock.see(id, now);
    }
  }

  /** A stranger's message is only a hint: the node it names is asked itself, when the registry knows it. */
  hint(endpoint: unknown): Promise<void> {
    const url = typeof endpoint === 'string' ? withoutSlashes(endpoint) : '';
    if (!this.#others().includes(url)) return Promise.resolve();
    const running = this.#asking.get(url) ?? this.#ask(url, {}).finally(() => this.#asking.delete(url));
    this.#asking.set(url, running);
    // One that we can't reach still wants our answer, and waits for it no longer than we for its.
    return within(this.#needs.timing.GOSSIP_TIMEOUT / 2, running);
  }

  async gossip(): Promise<void> {
    const message = { endpoint: this.#needs.publicUrl, drives: this.ownDrives() };
    // One that doesn't answer must not hold up what the others have to tell.
    await inParallel(this.#others(), ASKED_AT_ONCE, (url) => this.#ask(url, message));
    this.prune();
  }

  prune(now = Date.now()): void {
    const { clock, timing } = this.#needs;
    for (const [id, { lastSeen }] of this.#drives) {
      if (now - lastSeen > timing.FLEET_STALE_MS) this.#drives.delete(id);
    }
    clock.prune(this.isPresent, now);
  }

  async #ask(url: string, message: Readonly<Record<string, unknown>>): Promise<void> {
    const drives = await this.#needs.peers.gossip(url, message);
    if (drives) this.ingestGossip(url, drives);
  }

  #others(): string[] {
    const { peerUrls, publicUrl } = this.#needs;
    return [...new Set(peerUrls().map(withoutSlashes))].filter((url) => url && url !== publicUrl);
  }
}
