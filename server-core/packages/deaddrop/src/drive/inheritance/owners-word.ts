/**
 * What an owner gives back while the chunk's coordinator is gone. All nodes hear that, and nobody else's word takes away what
 * a lost coordinator left.
 */
import { nextTurn } from '@tarvesk/crypto/next-turn';
import type { Deletions } from '../chunks/deletions.ts';
import type { ReconcileOptions } from '../owners/owners.ts';
import type { HubState } from '../state.ts';
import type { Note } from './notes.ts';

const NOTES_A_TURN = 5000;

export function createOwnersWord(hub: HubState, deletions: Deletions) {
  const { held, fleet, catalog, attribution } = hub;

  function release(names: readonly string[], chunkIds: Iterable<string>, isMeant = (_: Note) => true): void {
    for (const chunkId of chunkIds) {
      for (const note of held.of(chunkId)) {
        const owners = note.owners.filter((owner) => !names.includes(owner));
        if (owners.length === note.owners.length || !fleet.isLost(note.node) || !isMeant(note)) continue;
        if (owners.length > 0) held.keep(chunkId, { ...note, owners });
        else held.remove(chunkId, note.node);
        if (owners.length > 0 || catalog.get(chunkId) || attribution.has(chunkId)) continue;
        catalog.set(chunkId, { size: 0, targets: note.drives });
        deletions.delete(chunkId);
      }
    }
  }

  return {
    release,
    /** Everything but `keep` goes, except what is new. */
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
