/**
 * Stores a backup on the distributed drive. It is compressed, sealed and sent piece by piece, so that its size doesn't
 * matter.
 */
import { createHash } from 'node:crypto';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { collectGarbage, Pieces } from '@tarvesk/platform';
import { assertStored, CHUNK, type ColdTier, sealChunk } from '../cold-tier/index.ts';
import { streamBackup } from './container.ts';

export interface BackupManifest {
  v: 1;
  at: number;
  /** Length and hash of the copy's compressed bytes. */
  bytes: number;
  sha256: string;
  chunks: { id: string; n: string }[];
  server: string | null;
}

export interface BackupDriveEntry {
  at: number;
  /**
   * The handle by which the copy is found again: the id of the chunk with the manifest, and the nonce that opens the
   * chunk.
   */
  manifest: string;
  bytes: number;
  /** The ids of the copy's chunks. The one with the manifest is the last. */
  chunks: string[];
  /** The address of the node that took the manifest. */
  ep: string;
  /** Whether the copy has the bots. Those of earlier releases lack them. */
  hasBots?: boolean;
}

export type CopyTier = Pick<
  ColdTier,
  'putChunk' | 'haveChunk' | 'pickPin' | 'pinAdd' | 'enqueueDelete' | 'settled'
>;

interface CopyOptions {
  tier: CopyTier;
  key: string;
  snapshot: { file: string; at: number };
  index: string | null;
  domain: string | null;
}

/** Cuts a stream of bytes into slices of one length. The last one may be shorter. */
async function* inSlices(source: AsyncIterable<Buffer>, length: number): AsyncGenerator<Buffer> {
  let pieces = new Pieces();
  let held = 0;
  for await (let part of source) {
    while (held + part.length >= length) {
      pieces.add(part.subarray(0, length - held));
      part = part.subarray(length - held);
      yield pieces.whole();
      pieces = new Pieces();
      held = 0;
    }
    pieces.add(part);
    held += part.length;
  }
  if (held > 0) yield pieces.whole();
}

/** Stores a copy on the distributed drive. If that fails, the chunks that are there already are deleted again. */
export async function copyToDrive({
  tier,
  key,
  snapshot,
  index,
  domain,
}: CopyOptions): Promise<BackupDriveEntry> {
  const secret = hexToBytes(key);
  const pin = await tier.pickPin();
  const chunks: BackupManifest['chunks'] = [];
  const ids = () => chunks.map(({ id }) => id);

  async function store(plain: Uint8Array): Promise<string> {
    const { n, ct } = sealChunk(secret, plain);
    const { id, ep } = await tier.putChunk(ct, pin);
    chunks.push({ id, n });
    return ep;
  }

  try {
    const sum = createHash('sha256');
    let [bytes, first] = [0, ''];
    const packed = createGzip({ level: 6 });
    await pipeline(streamBackup(snapshot.file, index), packed, async (source: AsyncIterable<Buffer>) => {
      for await (const slice of inSlices(source, CHUNK)) {
        sum.update(slice);
        bytes += slice.length;
        const ep = await store(slice);
        first ||= ep;
        // Garbage is collected after each slice. The runtime would do so later, and keep hundreds of slices that have
        // long been sent.
        collectGarbage('minor');
      }
    });
    await assertStored(tier, chunks, first);

    const manifest: BackupManifest = {
      v: 1,
      at: snapshot.at,
      bytes,
      sha256: sum.digest('hex'),
      chunks: [...chunks],
      server: domain,
    };
    const ep = await store(utf8(JSON.stringify(manifest)));
    const last = chunks.at(-1) ?? { id: '', n: '' };
    await assertStored(tier, [last], ep);
    tier.pinAdd(pin?.id, ids());
    return { at: snapshot.at, manifest: `${last.id}.${last.n}`, bytes, chunks: ids(), ep, hasBots: true };
  } catch (error) {
    tier.enqueueDelete(ids());
    throw error;
  }
}
