/** What this node tells everybody of the chunks that it answers for: without accounts or full addresses. */

import { joined, MINUTE_MS, within } from '@tarvesk/basics';
import { nextTurn } from '@tarvesk/crypto/next-turn';
import { maskAddr } from '@tarvesk/network';
import { driveZone } from './fleet/addresses.ts';
import type { Healer } from './healing/healer.ts';
import type { CatalogRecord } from './records/catalog.ts';
import type { HubState } from './state.ts';

const LOOKS_A_TURN = 2000;
/** After so long the last document is given once more, while the next one is being counted. */
const PATIENCE_MS = 1000;

type ChunkState = 'clean' | 'waiting' | 'degraded' | 'recovering' | 'lost';

interface Look {
  live: ReadonlyMap<string, string>;
  rf: number;
  now: number;
}

export function createHealth(hub: HubState, healer: Healer) {
  let last: Awaited<ReturnType<typeof make>> | undefined;
  const count = joined(() => make());

  /** The settings that it shows have changed. */
  function forget(): void {
    last = undefined;
  }

  async function document() {
    const known = last;
    if (known && Date.now() - known.at < hub.timing.HEALTH_CACHE_MS) return known;
    const counting = count();
    return (known && (await within(PATIENCE_MS, counting))) ?? known ?? counting;
  }

  async function make() {
    const { catalog, economy, fleet, settings } = hub;
    const now = Date.now();
    const live = new Map(fleet.entries(now).map((drive) => [drive.id, driveZone(drive)]));
    const zones = new Set(live.values()).size;
    const look = { live, rf: economy.rf, now };
    const chunks = { total: 0, clean: 0, waiting: 0, degraded: 0, recovering: 0, lost: 0 };
    let singleZone = 0;
    for (const [chunkId, record] of catalog) {
      chunks[stateOf(chunkId, record, look)]++;
      if (zones > 1 && isInOneZone(record, look)) singleZone++;
      if (++chunks.total % LOOKS_A_TURN === 0) await nextTurn();
    }
    const made = {
      ok: true,
      v: 1,
      at: Date.now(),
      nodeId: hub.nodeId.slice(0, 16),
      version: hub.version,
      rf: economy.rf,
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
      fleetDrives: live.size,
      geo: { zones, singleZone },
    };
    last = made;
    return made;
  }

  function stateOf(chunkId: string, { targets, gone }: CatalogRecord, { live, rf, now }: Look): ChunkState {
    if (healer.copying.has(chunkId)) return 'recovering';
    const { clock, backstop } = hub;
    let [copies, awaited] = [0, 0];
    for (const id of targets) {
      if (live.has(id)) copies++;
      else if (clock.inGrace(id, now)) awaited++;
    }
    if (copies >= rf) return 'clean';
    const isNowhere = copies === 0 && awaited === 0 && !backstop?.has(chunkId);
    if (isNowhere && ![...(gone?.keys() ?? [])].some((id) => live.has(id))) return 'lost';
    const isWaitedFor = awaited > 0 && copies + awaited === targets.length && targets.length >= rf;
    return isWaitedFor ? 'waiting' : 'degraded';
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

function isInOneZone({ targets }: CatalogRecord, { live }: Look): boolean {
  let copies = 0;
  let first: string | undefined;
  for (const id of targets) {
    const zone = live.get(id);
    if (zone === undefined) continue;
    first ??= zone;
    if (zone !== first) return false;
    copies++;
  }
  return copies > 1;
}
