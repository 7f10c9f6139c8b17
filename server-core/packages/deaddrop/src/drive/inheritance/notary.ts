/** Writes this node's notes to the holders of its chunks. */
import type { Attribution } from '../records/attribution.ts';
import { type Purpose, writeNote } from './notes.ts';

export type Notary = ReturnType<typeof createNotary>;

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
}) {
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
    /** For the holders of a copy; `drives` are all that have one or get one. */
    keep: (chunkId: string, drives: readonly string[]) => write('keep', chunkId, drives),
    /** Proves that the coordinator itself gives a copy up. */
    drop: (chunkId: string) => write('delete', chunkId, []),
  };
}
