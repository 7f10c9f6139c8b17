/** Writes this node's notes to the holders of its chunks. */
import type { Attribution } from '../records/attribution.ts';
import type { FleetCandidate } from '../types.ts';
import { type Purpose, writeNote } from './notes.ts';

export interface NotaryNeeds {
  nodeId: string;
  publicUrl: string;
  /** Without a key of its own a node writes none, as older ones do. */
  sign: ((text: string) => string) | undefined;
  attribution: Pick<Attribution, 'ownersOf'>;
}

export function createNotary({ nodeId: node, publicUrl: endpoint, sign, attribution }: NotaryNeeds) {
  const write = (purpose: Purpose, chunkId: string, owners: string[], drives: string[]): string =>
    sign ? writeNote(sign, purpose, chunkId, { node, endpoint, owners, drives, at: Date.now() }) : '';
  return {
    /** For the holders of a copy, if any is at another node; `drives` are all that have one or get one. */
    keep(chunkId: string, drives: readonly FleetCandidate[]): string {
      if (drives.every(({ local }) => local)) return '';
      const ids = drives.map(({ id }) => id);
      return write('keep', chunkId, attribution.ownersOf(chunkId), ids);
    },
    /** Proves that the coordinator itself gives a copy up. */
    drop: (chunkId: string) => write('delete', chunkId, [], []),
  };
}
