/**
 * Notes which chunks their owners have given back, of those whose copies another node keeps up. When that node is gone,
 * such a chunk is deleted instead of taken over.
 */
import { nextTurn } from '@tarvesk/crypto/next-turn';
import type { Deletions } from '../chunks/deletions.ts';
import type { ReconcileOptions } from '../owners/owners.ts';
import type { HubState } from '../state.ts';
import type { Note } from './notes.ts';

const NOTES_A_TURN = 5000;

export type OwnersWord = ReturnType<typeof createOwnersWord>;

export function createOwnersWord(hub: HubState, deletions: Deletions) {
  const { held, fleet, catalog, attribution } = hub;

  /** Deletes a chunk that no owner needs, after the node that kept up its copies has gone. */
  function giveUp(chunkId: string, { node, drives }: Note): void {
    held.remove(chunkId, node);
    if (catalog.get(chunkId) || attribution.has(chunkId)) return;
    catalog.set(chunkId, { size: 0, targets: drives });
    deletions.delete(chunkId);
  }

  function release(names: readonly string[], chunkIds: Iterable<string>, isMeant = (_: Note) => true): void {
    for (const chunkId of chunkIds) {
      for (const note of held.of(chunkId)) {
        const owners = note.owners.filter((owner) => !names.includes(owner));
        if (owners.length === note.owners.length || !isMeant(note)) continue;
        const isFree = owners.length === 0;
        if (isFree && fleet.isLost(note.node)) giveUp(chunkId, note);
        else held.keep(chunkId, { ...note, owners, isFree });
      }
    }
  }

  return {
    giveUp,
    release,
    /** Gives back all chunks of the owner, except those in `keep` and those uploaded lately. */
    async reconcile(
      names: readonly string[],
      keep: ReadonlySet<string>,
      { askedAt, graceSec = 0 }: ReconcileOptions,
    ): Promise<void> {
      const before = Math.min(askedAt, Date.now() - Math.max(0, graceSec) * 1000);
      let seen = 0;
      for (const [chunkId] of held) {
        if (++seen % NOTES_A_TURN === 0) await nextTurn();
        if (!keep.has(chunkId)) release(names, [chunkId], ({ at }) => at < before);
      }
    },
  };
}
