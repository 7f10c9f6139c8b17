/** The administrator's own disks get the first copy of every chunk, and a list of the chunks that they must hold. */
import { BoundedMap } from '@tarvesk/basics';
import { asText, fieldsOf, parseJson } from '@tarvesk/wire';
import type { DriveNodes, ResolvedPin } from '../drive-directory/index.ts';
import type { ChunkList, MediaStore, Store } from '../store/index.ts';
import type { Pin } from './fleet.ts';
import type { OwnDisk } from './settings.ts';

const MAX_PINNED = 200_000;
const FRESH_MS = 60_000;

export interface OwnDiskStatus extends OwnDisk {
  online: boolean;
  kind: 'node' | 'drive' | null;
  nodeId: string | null;
  free: number;
  chunks: number;
  drives: number;
  /** How many bytes this homeserver stores at the disk's node. */
  serverBytes: number;
  pinned: number;
  have: number | null;
  reportAt: number;
  capBytes?: number;
  usedBytes?: number;
}

interface DiskNeeds {
  store: Pick<Store, '_meta' | keyof MediaStore>;
  nodes: DriveNodes;
  owner: string;
  configured: () => OwnDisk[];
  now: () => number;
}

export function createOwnDisks({ store, nodes, owner, configured, now }: DiskNeeds) {
  const resolved = new BoundedMap<string, ResolvedPin | null>({ max: 1000, ttlMs: FRESH_MS, now });
  let turn = 0;

  const listOf = (diskId: string): ChunkList => `pins:${diskId.toLowerCase()}`;

  async function resolve(diskId: string): Promise<ResolvedPin | null> {
    const known = resolved.get(diskId);
    if (known !== undefined) return known;
    const place = (await nodes.resolvePin(diskId)) ?? null;
    resolved.set(diskId, place);
    return place;
  }

  function reportOf(diskId: string): { have: number | null; reportAt: number } {
    const { have, at } = fieldsOf(parseJson(store._meta(`cold:pinrep:${diskId}`) ?? ''));
    return { have: typeof have === 'number' ? have : null, reportAt: Number(at) || 0 };
  }

  async function statusOf(disk: OwnDisk): Promise<OwnDiskStatus> {
    const place = await resolve(disk.id);
    const status: OwnDiskStatus = {
      ...disk,
      online: place !== null,
      kind: place?.kind ?? null,
      nodeId: place?.nodeId ?? null,
      free: place?.free ?? 0,
      chunks: 0,
      drives: 0,
      serverBytes: 0,
      pinned: store.countChunks(listOf(disk.id)),
      ...reportOf(disk.id),
    };
    if (!place) return status;
    const { local, ...counts } = await nodes.requests.statOf(place.endpoint);
    Object.assign(status, counts, { serverBytes: await nodes.requests.usageOf(place.endpoint, owner) });
    if (Number(local.capBytes) > 0) {
      status.capBytes = Number(local.capBytes);
      status.usedBytes = Number(local.bytes) || 0;
    }
    return status;
  }

  return {
    /** The disk for the next chunk: the disks take turns. Null when none of them can be reached. */
    async pickPin(): Promise<Pin | null> {
      const alive: Pin[] = [];
      for (const { id } of configured()) {
        const place = await resolve(id);
        if (place) alive.push({ ...place, id, pin: place.nodeId ?? id });
      }
      return alive[turn++ % alive.length] ?? null;
    },

    pinList: (diskId: string): string[] => store.listedChunks(listOf(diskId)),
    pinAdd(diskId: string | null | undefined, ids: readonly string[]): void {
      if (!diskId || ids.length === 0) return;
      store.listChunks(listOf(diskId), ids);
      store.trimChunks(listOf(diskId), MAX_PINNED);
    },
    pinRemove(ids: readonly string[]): void {
      for (const { id } of configured()) store.unlistChunks(listOf(id), ids);
    },
    pinClear(diskId: string): void {
      store.trimChunks(listOf(diskId), 0);
      store._meta(`cold:pinrep:${diskId.toLowerCase()}`, '');
    },
    pinReport(diskId: string, { have, node }: { have: unknown; node: unknown }): void {
      const report = { have: Math.max(0, Number(have) || 0), node: asText(node) || null, at: now() };
      store._meta(`cold:pinrep:${diskId.toLowerCase()}`, JSON.stringify(report));
    },

    /** The figures of all disks for the administrator's page. Each disk may take seconds to answer. */
    async drivesStatus(): Promise<OwnDiskStatus[]> {
      const rows: OwnDiskStatus[] = [];
      for (const disk of configured()) rows.push(await statusOf(disk));
      return rows;
    },

    async checkDrive(diskId: string) {
      resolved.delete(diskId);
      const place = await resolve(diskId);
      if (!place) return { resolved: false as const };
      const { kind, nodeId = null, free, endpoint } = place;
      const { chunks, drives } = await nodes.requests.statOf(endpoint);
      return { resolved: true as const, kind, nodeId, free, chunks, drives };
    },

    /** Forgets at which node a disk was found. The disk is looked for again at its next use. */
    forget: (diskId: string): void => void resolved.delete(diskId),
  };
}

export type OwnDisks = ReturnType<typeof createOwnDisks>;
