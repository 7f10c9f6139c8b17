/** Writes this node's notes to the holders of its chunks. */
import type { Attribution } from '../records/attribution.ts';
import { type Purpose, writeNote } from './notes.ts';

export interface Notary {
  /** For the holders of a copy; `drives` are all that have one or get one. */
  keep(chunkId: string, drives: readonly string[]): string;
  /** Proves that the coordinator itself gives a copy up. */
  drop(chunkId: string): string;
}

export function createNotary({
  nodeId,
  publicUrl,
  sign,
  attribution,
}: {
  nodeId: string;
  publicUrl: string;
  /** Without a key of its own a node writes none, as older ones do. */
  sign: ((text: string) => string) | undefined;
  attribution: Pick<Attribution, 'ownersOf'>;
}): Notary {
  const write = (purpose: Purpose, chunkId: string, drives: readonly string[]): string => {
    if (!sign) return '';
    const owners = purpose === 'keep' ? attribution.ownersOf(chunkId) : [];
    return writeNote(sign, purpose, chunkId, {
      node: nodeId,
      endpoint: publicUrl,
      owners,
      drives,
      at: Date.now(),
    });
  };
  return {
    keep: (chunkId, drives) => write('keep', chunkId, drives),
    drop: (chunkId) => write('delete', chunkId, []),
  };
}
