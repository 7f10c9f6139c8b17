/**
 * Has the chunks of ended accounts deleted on the nodes. These chunks still have an owner there, so no clean-up would
 * delete them.
 */
import { asText, fieldsOf, listOf } from '@tarvesk/wire';
import type { Tombstone } from '../store/index.ts';
import { NODE_PATIENCE_MS } from './fleet.ts';
import type { DirectoryNeeds } from './index.ts';
import type { ChunkRelay } from './relay.ts';

/** The chunks of the archive that an heir may read. Undefined when the list of them is missing. */
function bequeathed({ legacySealed }: Tombstone): string[] | undefined {
  const { driveManifest } = fieldsOf(legacySealed);
  if (!driveManifest) return [];
  const { id, chunkIds } = fieldsOf(driveManifest);
  return listOf(chunkIds).length > 0 ? [asText(id), ...listOf(chunkIds).map(asText)] : undefined;
}

export function createEndedAccounts({ store, now }: DirectoryNeeds, relay: ChunkRelay) {
  /**
   * Tells the nodes to delete the chunks of ended accounts. Accounts that ended within the last week are named in every
   * run, for nodes that were away.
   */
  return async (): Promise<void> => {
    const began = now();
    const told = Number(store._meta('drive:ended')) || 0;
    for (const userId of store.deletedSince(told - NODE_PATIENCE_MS)) {
      const tombstone = store.getTombstone(userId);
      const keep = tombstone && bequeathed(tombstone);
      // No node has heard the order, so the next run begins with the same accounts.
      if (keep && (await relay.giveBackAllBut(userId, keep)).nodes === 0) return;
    }
    store._meta('drive:ended', String(began));
  };
}
