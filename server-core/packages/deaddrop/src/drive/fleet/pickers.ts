/** Chooses drives for a chunk. All nodes that know the same drives choose the same ones. */
import { blake3 } from '@tarvesk/crypto/blake3';
import { utf8 } from '@tarvesk/crypto/bytes';
import { driveZone, type Located } from './addresses.ts';

export interface Weighted {
  id: string;
  /** The drive's free bytes. */
  free: number;
}

export type Candidate = Weighted & Located;

/** A number made from the ids of chunk and drive. It looks random, but every node computes the same one. */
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

/** The drive with the lowest score gets a copy first. The more free room a drive has, the better its chance. */
function scoreOf(key: string, { id, free }: Weighted): number {
  const draw = (Number(drawOf(key, id) >> 8n) + 1) / 2 ** 56;
  return -Math.log(draw) / Math.max(1, free || 1);
}

/** Puts the drives into order by score. A drive that two nodes report counts once. */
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
 * The most drives of one network that are compared for a chunk: comparing takes time. Another chunk compares other
 * ones.
 */
const MOST_OF_A_SITE = 200;

function fewOfEachSite<T extends Located>(key: string, candidates: readonly T[]): readonly T[] {
  if (candidates.length <= MOST_OF_A_SITE) return candidates;
  return [...Map.groupBy(candidates, ({ site }) => site).values()].flatMap((drives) => {
    if (drives.length <= MOST_OF_A_SITE) return drives;
    const from = Number(drawOf(key, '') % BigInt(drives.length));
    return [...drives.slice(from), ...drives.slice(0, from)].slice(0, MOST_OF_A_SITE);
  });
}

/**
 * Chooses drives for new copies, in zones with as few copies as possible. A node can invent zones for its drives, so
 * the number of copies in a network counts next. `holders` have a copy already.
 */
export function zonedPick<Drive extends Candidate>(
  key: string,
  candidates: readonly Drive[],
  count: number,
  holders: readonly Located[] = [],
): Drive[] {
  const copies = new Map<string, number>();
  type Places = readonly [zone: string, site: string];
  const placesOf = (drive: Located): Places => [`zone ${driveZone(drive)}`, `site ${drive.site}`];
  const fill = (places: Places) => {
    for (const place of places) copies.set(place, (copies.get(place) ?? 0) + 1);
  };
  const most = Math.trunc(count) + holders.length + 1;
  const crowdIn = ([zone, site]: Places) => (copies.get(zone) ?? 0) * most + (copies.get(site) ?? 0);
  for (const holder of holders) fill(placesOf(holder));

  const left = new Map(ranked(key, fewOfEachSite(key, candidates)).map((drive) => [drive, placesOf(drive)]));
  const chosen: Drive[] = [];
  while (chosen.length < Math.trunc(count)) {
    let [best] = left;
    let least = Number.POSITIVE_INFINITY;
    for (const entry of left) {
      const crowd = crowdIn(entry[1]);
      if (crowd < least) [best, least] = [entry, crowd];
      if (crowd === 0) break;
    }
    if (!best) break;
    fill(best[1]);
    left.delete(best[0]);
    chosen.push(best[0]);
  }
  return chosen;
}
