/** Copies of the server on the drive fleet: compressed, sealed and sent piece by piece, whatever their size. */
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
  /** Length and hash of the compressed bytes. */
  bytes: number;
  sha256: string;
  chunks: { id: string; n: string }[];
  server: string | null;
}

export interface BackupDriveEntry {
  at: number;
  /** The restore handle: the manifest's chunk and the nonce that opens it. */
  manifest: string;
  bytes: number;
  /** The manifest's chunk is the last. */
  chunks: string[];
  /** The node that took the manifest. */
  ep: string;
  /** Copies of earlier versions lack the bots. */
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

/** Pieces of one length; the last may be shorter. */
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

/** Leaves nothing on the fleet when it fails. */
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
        // Left alone, the runtime keeps hundreds of pieces that have long been sent.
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
