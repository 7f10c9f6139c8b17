/**
 * The files in the update folder by which an updater tells a later start what to do. The program that reads them then
 * may be much older than the updater, so their form stays.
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
  /** The `entries` that the former release didn't have. */
  readonly added: readonly string[];
  /** The folder of the prepared release, inside the update folder. Its files return there if the exchange is undone. */
  readonly root: string;
  readonly at: number;
  readonly attempts?: number;
  readonly boots?: number;
  /** The release hung at a start. The next start brings the former release back, without counting further ones. */
  readonly hung?: true;
}

/** A release that was taken back. It isn't tried again for a day. Otherwise every check would install it once more. */
export interface Refused {
  readonly version: string;
  readonly until: number;
}

/** This file exists while a release is being exchanged. A start that finds it undoes the exchange. */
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
