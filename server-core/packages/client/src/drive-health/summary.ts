/** Sums up what the nodes of the distributed drive answer. Any field of an answer may be missing or of a wrong type. */
import { HOUR_MS } from '@tarvesk/basics';
import { maskAddr } from '@tarvesk/network';
import { type Fields, fieldsOf, isFields, listOf, numberOr, textOr } from '@tarvesk/wire';
import { cmpVer } from '../text/versions.ts';
import type { NodeHealthRecord } from './collect.ts';

const CHUNK_BYTES = 2 * 1024 * 1024;
const SHOWN_NAMES = 3;

export interface HealthIssue {
  readonly sev: 'err' | 'warn' | 'info';
  readonly code:
    | 'lost'
    | 'node-down'
    | 'drive-down'
    | 'degraded'
    | 'waiting'
    | 'recovering'
    | 'maint'
    | 'outdated'
    | 'old-nodes';
  readonly n: number;
  readonly addr?: string;
  /** When the node answered last, ms. */
  readonly since?: number;
  readonly names?: readonly string[];
  /** How many minutes the network waits for a missing drive before it copies the chunks anew. */
  readonly min?: number;
}

const CHUNKS = ['total', 'clean', 'waiting', 'degraded', 'recovering', 'lost'] as const;
const SUMS = ['queue', 'bytesPerSec', 'doneTotal', 'done24h', 'bytesTotal', 'inFlight'] as const;
const MAXIMA = ['parallel', 'perDrive'] as const;

/** A drive. Fields that are not listed here are passed on as the drive's node tells them. */
export interface DriveRow extends Fields {
  readonly id: string;
  readonly addr: string;
  readonly version: string;
  readonly sharing: boolean;
  readonly maint: boolean;
  /** The drive is connected, and its node answers. */
  readonly up: boolean;
  readonly node: string;
  readonly mine: boolean;
  outdated: boolean;
}

export interface NodeRow {
  readonly addr: string;
  readonly up: boolean;
  readonly stale: boolean;
  /** The node's version has no health page. */
  readonly old: boolean;
  readonly version: string;
  readonly nodeId: string;
  readonly lastOk: number;
  readonly chunks: number;
  outdated: boolean;
}

export interface DriveHealthSummary {
  readonly level: 'ok' | 'warn' | 'err';
  readonly issues: readonly HealthIssue[];
  /** The number of copies that each chunk should have. */
  readonly rf: number;
  readonly graceMin: number;
  /** Numbers of chunks by their state. `stale`: their node doesn't answer. */
  readonly chunks: Readonly<Record<(typeof CHUNKS)[number] | 'stale', number>>;
  readonly recovery: Readonly<Record<(typeof SUMS)[number] | (typeof MAXIMA)[number] | 'etaSec', number>> & {
    readonly active: boolean;
  };
  /** How many drives there are of each kind. "up" ones are connected, "In" ones take new chunks. */
  readonly table: Readonly<Record<'upIn' | 'upOut' | 'downIn' | 'downOut', number>>;
  readonly drives: readonly DriveRow[];
  readonly nodes: readonly NodeRow[];
  readonly latest: { readonly node: string; readonly drive: string };
  readonly mine: boolean;
  readonly at: number;
}

export interface SummaryOptions {
  /** Tells which drives are the user's own: by `ownerHash` of his account, or by their ids. */
  readonly mine?: { readonly ohs?: readonly string[]; readonly driveIds?: readonly string[] };
  readonly now?: number;
  /** Nodes and drives that were silent for longer than this are left out. */
  readonly pruneMs?: number;
  /** When each drive was first seen and last connected. The caller keeps this map from one summary to the next. */
  readonly seen?: Map<string, { firstSeen: number; lastUp: number }> | null;
}

const count = (value: unknown): number => numberOr(value, 0);

const addrOf = ({ addr, url }: NodeHealthRecord): string => addr || maskAddr(url);
const isLocal = (record: NodeHealthRecord): boolean => /^localhost/i.test(addrOf(record));

/** One record for each node, which may have several addresses: one that answers, preferably the local one. */
function onePerNode(records: Iterable<NodeHealthRecord>): Iterable<NodeHealthRecord> {
  const kept = new Map<unknown, NodeHealthRecord>();
  for (const record of records) {
    // Homeservers always ask on their own machine as well, where there may be no node.
    if (!record.up && !record.data && isLocal(record)) continue;
    const key = record.data?.nodeId || record;
    const before = kept.get(key);
    const isBetter = before && (before.up === record.up ? isLocal(record) : record.up);
    if (!before || isBetter) kept.set(key, record);
  }
  return kept.values();
}

function markOutdated(rows: readonly (NodeRow | DriveRow)[]): string {
  let latest = '';
  for (const { version } of rows) if (version && (!latest || cmpVer(version, latest) > 0)) latest = version;
  for (const row of rows) row.outdated = row.version !== '' && cmpVer(row.version, latest) < 0;
  return latest;
}

const isOut = ({ sharing, maint }: DriveRow): boolean => !sharing || maint;

export function summarizeDriveHealth(
  records: Iterable<NodeHealthRecord>,
  { mine = {}, now = Date.now(), pruneMs = HOUR_MS, seen = null }: SummaryOptions = {},
): DriveHealthSummary {
  let [rf, graceMin] = [3, 10];
  const chunks = { total: 0, clean: 0, waiting: 0, degraded: 0, recovering: 0, lost: 0, stale: 0 };
  const recovery = {
    ...{ active: false, queue: 0, bytesPerSec: 0, doneTotal: 0, done24h: 0, bytesTotal: 0, inFlight: 0 },
    ...{ parallel: 0, perDrive: 0, etaSec: 0 },
  };
  const nodes: NodeRow[] = [];
  const byId = new Map<string, DriveRow>();
  const owners = new Set(mine.ohs);
  const ownIds = new Set(mine.driveIds?.map((id) => id.slice(0, 16).toLowerCase()));

  function addDrive(drive: Fields, node: string, isNodeUp: boolean): void {
    const id = textOr(drive.id, '');
    const up = isNodeUp && Boolean(drive.up);
    if (seen) {
      const times = seen.get(id) ?? { firstSeen: now, lastUp: 0 };
      seen.set(id, up ? { ...times, lastUp: now } : times);
    }
    // The drive may be connected to another node by now. Then the record of the silent node doesn't count.
    if (byId.get(id)?.up && !up) return;
    byId.set(id, {
      ...drive,
      id,
      addr: textOr(drive.addr, ''),
      version: textOr(drive.version, ''),
      sharing: Boolean(drive.sharing),
      maint: Boolean(drive.maint),
      up,
      node,
      mine: owners.has(textOr(drive.oh, '')) || ownIds.has(id.slice(0, 16)),
      outdated: false,
    });
  }

  function addCounts(document: Fields, isUp: boolean): void {
    const own = fieldsOf(document.chunks);
    if (!isUp) {
      chunks.total += count(own.total);
      chunks.stale += count(own.total);
      return;
    }
    for (const name of CHUNKS) chunks[name] += count(own[name]);
    const healing = fieldsOf(document.recovery);
    recovery.active ||= Boolean(healing.active);
    for (const name of SUMS) recovery[name] += count(healing[name]);
    for (const name of MAXIMA) recovery[name] = Math.max(recovery[name], count(healing[name]));
  }

  for (const record of onePerNode(records)) {
    const { data, up, err, stale, lastOk, firstSeen, at } = record;
    if (!up && now - (lastOk || firstSeen || at) >= pruneMs) continue;
    const addr = addrOf(record);
    nodes.push({
      ...{ addr, up, stale: Boolean(stale), old: err === 'old', lastOk, outdated: false },
      version: textOr(data?.version, ''),
      nodeId: textOr(data?.nodeId, ''),
      chunks: count(fieldsOf(data?.chunks).total),
    });
    if (!data) continue;
    rf = count(data.rf) || rf;
    graceMin = numberOr(data.graceMin, graceMin);
    addCounts(data, up);
    for (const drive of listOf(data.drives).filter(isFields)) addDrive(drive, addr, up);
  }

  const isForgotten = ({ id, up }: DriveRow): boolean => {
    const times = seen?.get(id);
    return !up && times !== undefined && now - (times.lastUp || times.firstSeen) >= pruneMs;
  };
  const drives = [...byId.values()].filter((drive) => !isForgotten(drive));
  const latest = { node: markOutdated(nodes), drive: markOutdated(drives) };
  const table = { upIn: 0, upOut: 0, downIn: 0, downOut: 0 };
  for (const drive of drives) table[`${drive.up ? 'up' : 'down'}${isOut(drive) ? 'Out' : 'In'}`]++;
  if (recovery.bytesPerSec > 0) {
    recovery.etaSec = Math.round((recovery.queue * CHUNK_BYTES) / recovery.bytesPerSec);
  }

  const issues = issuesOf({ chunks, recovery, nodes, drives, graceMin });
  const isWarned = chunks.recovering > 0 || issues.some(({ sev }) => sev === 'warn');
  return {
    level: chunks.lost > 0 ? 'err' : isWarned ? 'warn' : 'ok',
    ...{ issues, rf, graceMin, chunks, recovery, table, nodes, latest },
    drives: drives.sort(
      (a, b) =>
        Number(b.mine) - Number(a.mine) || Number(b.up) - Number(a.up) || a.addr.localeCompare(b.addr),
    ),
    mine: drives.some((drive) => drive.mine),
    at: now,
  };
}

type Found = Pick<DriveHealthSummary, 'chunks' | 'recovery' | 'nodes' | 'drives' | 'graceMin'>;

function issuesOf({ chunks, recovery, nodes, drives, graceMin }: Found): HealthIssue[] {
  const down = drives.filter(({ up, maint }) => !up && !maint);
  const names = down.slice(0, SHOWN_NAMES).map(({ addr, id }) => addr || id.slice(0, 8));
  const isRecovering = chunks.recovering > 0 || recovery.active;
  const found: HealthIssue[] = [
    { sev: 'err', code: 'lost', n: chunks.lost },
    { sev: 'warn', code: 'drive-down', n: down.length, names },
    { sev: 'warn', code: 'degraded', n: chunks.degraded },
    { sev: 'warn', code: 'waiting', n: chunks.waiting, min: graceMin },
    { sev: 'info', code: 'recovering', n: isRecovering ? Math.max(1, chunks.recovering) : 0 },
    { sev: 'info', code: 'maint', n: drives.filter(({ maint }) => maint).length },
    { sev: 'info', code: 'outdated', n: [...nodes, ...drives].filter(({ outdated }) => outdated).length },
    { sev: 'info', code: 'old-nodes', n: nodes.filter(({ old }) => old).length },
  ];
  const silent = nodes
    .filter(({ up, old }) => !up && !old)
    .map(({ addr, chunks: n, lastOk }): HealthIssue => {
      return { sev: 'warn', code: 'node-down', addr, n, since: lastOk };
    });
  const present = found.filter(({ n }) => n > 0);
  const afterLost = chunks.lost > 0 ? 1 : 0;
  return present.toSpliced(afterLost, 0, ...silent);
}
