/**
 * Files that an updater and the guard of a later start leave each other in the update folder. The guard of a release outlives
 * many updates, so these files keep their meaning.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomic } from '@tarvesk/platform/atomic-file';

/** An installed release that has yet to prove itself. */
export interface Pending {
  /** From the release's file `VERSION`, by which it knows itself when it runs. */
  readonly version: string;
  /** The version under which the mirrors offer it. */
  readonly manifest: string;
  readonly from: string;
  /** The names that were exchanged, at the top of the release's folder. */
  readonly entries: readonly string[];
  /** The `entries` that the former release didn't have. */
  readonly added: readonly string[];
  /** The prepared release, as a path inside the update folder. An exchange that is undone puts its files back there. */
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

/** Under `manifest` the mirrors offer what runs as `version`. */
export interface Installed {
  readonly manifest: string;
  readonly version: string;
}

/** While it is there, an exchange is under way: whoever finds it at a start undoes it. */
export const JOURNAL = 'swap.json';
/** Renaming the journal to this name is what completes an exchange: it needs no room on the disk. */
export const PENDING = 'pending.json';
export const REFUSED = 'refused.json';
export const INSTALLED = 'installed.json';

export function writeJson(file: string, value: object): void {
  writeFileAtomic(file, `${JSON.stringify(value, null, 2)}\n`, 0o644);
}

/** Undefined for a missing file and for whatever is no object. */
export function readRecord<T extends object>(folder: string, name: string): Partial<T> | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(join(folder, name), 'utf8'));
    return typeof value === 'object' && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
