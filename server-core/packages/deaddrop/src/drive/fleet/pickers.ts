/** Which drives take a chunk: every node that knows the same drives comes to the same answer. */
import { blake3 } from '@tarvesk/crypto/blake3';
import { utf8 } from '@tarvesk/crypto/bytes';
import { driveZone, type Located } from './addresses.ts';

export interface Weighted {
  id: string;
  /** Free bytes. */
  free: number;
}

export type Candidate = Weighted & Located;

/** The first eight bytes of the hash of "key|drive". */
function drawOf(key: string, driveId: string): bigint {
  const digest = blake3(utf8(`${key}|${driveId}`));
  return new DataView(digest.buffer, digest.byteOffset).getBigUint64(0);
}

export function hrwPick(key: string, driveIds: readonly string[], count: number): string[] {
  return driveIds
    .map((id) => ({ id, draw: drawOf(key, id) }))
    .sort((a, b) => (a.draw === b.draw ? 0 : a.draw > b.draw ? -1 : 1))
    .slice(0, Math.max(0, count))
    .map(({ id }) => id);
}

/** Lowest first: the more room a drive has, the better its chance. */
function scoreOf(key: string, { id, free }: Weighted): number {
  const draw = (Number(drawOf(key, id) >> 8n) + 1) / 2 ** 56;
  return -Math.log(draw) / Math.max(1, free || 1);
}

/** A drive that two nodes report is one place. */
function ranked<T extends Weighted>(key: string, candidates: readonly T[]): T[] {
  const seen = new Set<string>();
  return candidates
    .filter(({ id }) => id && !seen.has(id) && seen.add(id))
    .map((candidate) => ({ candidate, score: scoreOf(key, candidate) }))
    .sort((a, b) => a.score - b.score)
    .map(({ candidate }) => candidate);
}

export const weightedPick = (key: string, candidates: readonly Weighted[], count: number): string[] =>
  ranked(key, candidates)
    .slice(0, Math.max(0, count))
    .map(({ id }) => id);

/**
 * One copy for each failure zone first; a second one only where every zone that can take a copy has one. `held` counts
 * the copies that zones have already.
 */
export function zonedPick(
  key: string,
  candidates: readonly Candidate[],
  count: number,
  held: ReadonlyMap<string, number> = new Map(),
): string[] {
  const wanted = Math.max(0, Math.trunc(count));
  let left = ranked(key, candidates).map((candidate) => ({ id: candidate.id, zone: driveZone(candidate) }));
  const counts = new Map(held);
  const chosen: string[] = [];
  for (let cap = 1; chosen.length < wanted && left.length > 0; ) {
    const before = chosen.length;
    left = left.filter(({ id, zone }) => {
      const copies = counts.get(zone) ?? 0;
      if (chosen.length === wanted || copies >= cap) return true;
      counts.set(zone, copies + 1);
      chosen.push(id);
      return false;
    });
    if (chosen.length === before) cap++;
  }
  return chosen;
}
