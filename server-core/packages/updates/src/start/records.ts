/**
 * Files that an updater and the guard of a later start leave each other in the update folder. The guard of a release outlives
 * many updates, so these files keep their meaning.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomic } from '@tarvesk/platform/atomic-file';

/** An installed release that has yet to prove itself. */
export interface Pending {
  readonly version: string;
  readonly from: string;
  /** The files and folders that were exchanged, at the top of the release's folder. */
  readonly entries: readonly string[];
  /** Those of the `entries` that the former release didn't have. */
  readonly added: readonly string[];
  /** The folder of the prepared release, inside the update folder. If the exchange is undone, its files return there. */
  readonly root: string;
  readonly at: number;
  readonly attempts?: number;
  readonly boots?: number;
  /** The release hung at a start. The next start takes it back, without counting further ones. */
  readonly hung?: true;
}

/** A release that was taken back. It isn't tried again for a day, else every check would end in the same failed starts. */
export interface Refused {
  readonly version: string;
  readonly until: number;
}

/** Exists while a release is being exchanged. A start that finds it undoes the exchange. */
export const JOURNAL = 'swap.json';
/** The journal gets this name when the exchange is complete. Renaming works on a full disk too. */
export const PENDING = 'pending.json';
export const REFUSED = 'refused.json';

export function writeJson(file: string, value: object): void {
  writeFileAtomic(file, `${JSON.stringify(value, null, 2)}\n`, 0o644);
}

/** Reads a record. Undefined for a missing file, or one that holds no JSON object. */
export function readRecord<T extends object>(folder: string, name: string): Partial<T> | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(join(folder, name), 'utf8'));
    return typeof value === 'object' && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
