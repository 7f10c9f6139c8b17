import type { StorageManager } from '../storage/index.ts';
import type { OwnChunks } from './fleet.ts';
import type { OwnDisks } from './own-disks.ts';
import type { Releases } from './releases.ts';

/** The components that moving single files and packing small ones both use. */
export interface TierParts {
  readonly storage: StorageManager;
  /** The key that seals the homeserver's chunks. */
  readonly key: Uint8Array;
  readonly chunks: OwnChunks;
  readonly disks: OwnDisks;
  readonly releases: Releases;
  readonly now: () => number;
}
