/** The public document on the state of a node's chunks and drives. It names no accounts and no full addresses. */

import { joined, MINUTE_MS, within } from '@tarvesk/basics';
import { nextTurn } from '@tarvesk/crypto/next-turn';
import { maskAddr } from '@tarvesk/network';
import { driveZone } from './fleet/addresses.ts';
import type { Healer } from './healing/healer.ts';
import { type FleetView, isBack, isWaitedFor, liveCopies } from './healing/plan.ts';
import type { CatalogRecord } from './records/catalog.ts';
import type { HubState } from './state.ts';

const LOOKS_A_TURN = 2000;
/** How long a caller waits for new figures before he gets the last ones. */
const PATIENCE_MS = 1000;

type ChunkState = 'clean' | 'waiting' | 'degraded' | 'recovering' | 'lost';

export function createHealth(hub: HubState, healer: Healer) {
  let last: Awaited<ReturnType<typeof make>> | undefined;
  const count = joined(() => make());

  /** Drops the last document, because settings that it shows have changed. */
  function forget(): void {
    last = undefined;
  }

  async function document() {
    const known = last;
    if (known && Math.abs(Date.now() - known.at) < hub.timing.HEALTH_CACHE_MS) return known;
    const counting = count();
    return (known && (await within(PATIENCE_MS, counting))) ?? known ?? counting;
  }

  async function make() {
    const { catalog, economy, settings } = hub;
    const view = healer.lookAround();
    const { now, rf } = view;
    const zoneOf = new Map(view.drives.map((drive) => [drive.id, driveZone(drive)]));
    const zones = new Set(zoneOf.values()).size;
    const chunks = { total: 0, clean: 0, waiting: 0, degraded: 0, recovering: 0, lost: 0 };
    let singleZone = 0;
    for (const [chunkId, record] of catalog) {
      chunks[stateOf(chunkId, record, view)]++;
      if (zones > 1 && isInOneZone(record, zoneOf)) singleZone++;
      if (++chunks.total % LOOKS_A_TURN === 0) await nextTurn();
    }
    const made = {
      ok: true,
      v: 1,
      at: Date.now(),
      nodeId: hub.nodeId.slice(0, 16),
      version: hub.version,
      rf,
      graceMin: Math.round(settings.GRACE_MS / MINUTE_MS),
      offlineMin: Math.round(economy.offlineMs / MINUTE_MS),
      node: {
        addr: maskAddr(hub.publicUrl),
        uptimeSec: Math.round((now - hub.startedAt) / 1000),
        storage: hub.nodeStorage(),
      },
      chunks,
      recovery: recovery(chunks.degraded, now),
      drives: drives(now),
      fleetDrives: zoneOf.size,
      geo: { zones, singleZone },
    };
    last = made;
    return made;
  }

  function stateOf(chunkId: string, record: CatalogRecord, view: FleetView): ChunkState {
    if (healer.copying.has(chunkId)) return 'recovering';
    const copies = liveCopies(record, view);
    if (copies >= view.rf) return 'clean';
    if (isWaitedFor(record, view)) return 'waiting';
    const isThere = copies > 0 || hub.backstop?.has(chunkId) || isBack(record, view);
    return isThere || record.targets.some((id) => view.inGrace(id, view.now)) ? 'degraded' : 'lost';
  }

  function recovery(queue: number, now: number): object {
    const { settings } = hub;
    const { stats, copying } = healer;
    const timing = Object.entries(stats.timing).map(([step, { n, ms }]) => [
      step,
      { n, avgMs: n > 0 ? Math.round(ms / n) : 0 },
    ]);
    return {
      active: copying.size > 0,
      queue,
      inFlight: copying.size,
      parallel: settings.HEAL_PAR,
      perDrive: settings.HEAL_PER_DRIVE,
      limitBps: settings.HEAL_BPS,
      doneTotal: stats.done,
      bytesTotal: stats.bytes,
      bytesPerSec: Math.round(stats.bytesSince(now - MINUTE_MS) / 60),
      done24h: stats.done24h,
      timing: Object.fromEntries(timing),
    };
  }

  function drives(now: number): object[] {
    const { workers, clock, economy } = hub;
    return workers.own(economy.offlineMs, now).map((own) => {
      const id = own.driveId;
      const maintUntil = clock.maintenanceEnd(id, now);
      const { bps, fail } = healer.stats.speedOf(id);
      const isUp = workers.liveOne(id) !== undefined;
      return {
        id: id.slice(0, 16),
        up: isUp,
        sharing: own.sharing,
        maint: maintUntil > 0,
        maintUntil,
        version: own.version,
        cap: own.capacityBytes,
        used: own.usedBytes,
        addr: maskAddr(own.addr),
        oh: own.oh,
        lastSeen: isUp ? now : own.lastSeen,
        healBps: bps,
        healFail: fail,
      };
    });
  }

  return { forget, document };
}

function isInOneZone({ targets }: CatalogRecord, zoneOf: ReadonlyMap<string, string>): boolean {
  let copies = 0;
  let first: string | undefined;
  for (const id of targets) {
    const zone = zoneOf.get(id);
    if (zone === undefined) continue;
    first ??= zone;
    if (zone !== first) return false;
    copies++;
  }
  return copies > 1;
}
