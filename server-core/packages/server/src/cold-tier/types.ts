import type { StorageManager } from '../storage/index.ts';
import type { OwnChunks } from './fleet.ts';
import type { OwnDisks } from './own-disks.ts';
import type { Releases } from './releases.ts';

/** What moving files and packing them both use. */
export interface TierParts {
  readonly storage: StorageManager;
  /** Seals the server's chunks. */
  readonly key: Uint8Array;
  readonly chunks: OwnChunks;
  readonly disks: OwnDisks;
  readonly releases: Releases;
  readonly now: () => number;
}
