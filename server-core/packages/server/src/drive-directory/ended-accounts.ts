/** Gives back what ended accounts kept on the drive: each chunk has an owner there, so no clean-up would ever take it. */
import { asText, fieldsOf, listOf } from '@tarvesk/wire';
import type { Tombstone } from '../store/index.ts';
import { NODE_PATIENCE_MS } from './fleet.ts';
import type { DirectoryNeeds } from './index.ts';
import type { ChunkRelay } from './relay.ts';

/** The archive that an heir may read. Undefined when nobody knows its chunks. */
function bequeathed({ legacySealed }: Tombstone): string[] | undefined {
  const { driveManifest } = fieldsOf(legacySealed);
  if (!driveManifest) return [];
  const { id, chunkIds } = fieldsOf(driveManifest);
  return listOf(chunkIds).length > 0 ? [asText(id), ...listOf(chunkIds).map(asText)] : undefined;
}

export function createEndedAccounts({ store, now }: DirectoryNeeds, relay: ChunkRelay) {
  /** Those of the last week again and again, for nodes that were away. */
  return async (): Promise<void> => {
    const began = now();
    const told = Number(store._meta('drive:ended')) || 0;
    for (const userId of store.deletedSince(told - NODE_PATIENCE_MS)) {
      const tombstone = store.getTombstone(userId);
      const keep = tombstone && bequeathed(tombstone);
      // Without any node that hears it, the next run begins anew.
      if (keep && (await relay.giveBackAllBut(userId, keep)).nodes === 0) return;
    }
    store._meta('drive:ended', String(began));
  };
}
