/** Where a file is read from: this server, or the one where it was uploaded. */

import type { Services } from '../../services.ts';
import type { MediaReader } from '../../storage/index.ts';

export type SourceNeeds = Pick<Services, 'rules' | 'storage' | 'media' | 'federation'>;

export interface MediaSource {
  readonly bytes: number;
  readonly nonce: string;
  readonly mime: string;
  /** False for a file that only passes through: it comes once, from its beginning. */
  readonly ranged: boolean;
  /** Each piece is gone with the next. */
  pieces(start?: number, end?: number): AsyncIterable<Buffer>;
  close(): unknown;
}

const PIECE = 256 * 1024;

async function* piecesOf(reader: MediaReader, start: number, end: number): AsyncGenerator<Buffer> {
  // One buffer for the whole transfer: many downloads at once would otherwise leave much garbage.
  const buffer = Buffer.allocUnsafeSlow(Math.min(PIECE, end + 1 - start));
  for (let at = start; at <= end; ) {
    const length = await reader.read(buffer.subarray(0, end + 1 - at), at);
    yield buffer.subarray(0, length);
    at += length;
  }
}

const sourceOf = (reader: MediaReader): MediaSource => ({
  bytes: reader.bytes,
  nonce: reader.nonce,
  mime: reader.mime,
  ranged: true,
  pieces: (start = 0, end = reader.bytes - 1) => piecesOf(reader, start, end),
  close: () => reader.close(),
});

/** Who asks, and the homeserver that they name as the file's origin. */
interface Asker {
  readonly userId: string;
  readonly origin: string | null;
}

/** Null when neither has the file. Fails when it is on the drive fleet and can't be brought back. */
export async function openMedia(
  { rules, storage, media, federation }: SourceNeeds,
  id: string,
  { userId, origin }: Asker,
): Promise<MediaSource | null> {
  await media.hotMedia(id);
  const local = await storage.openBlob(id);
  if (local) return sourceOf(local);
  if (!id || !origin || rules.isOurDomain(origin)) return null;
  const pulled = await federation.pullFederatedMedia(id, origin, userId);
  if (!pulled) return null;
  if ('reader' in pulled) return sourceOf(pulled.reader);
  const { passing, bytes, nonce } = pulled;
  return { bytes, nonce, mime: '', ranged: false, pieces: () => passing, close: () => passing.destroy() };
}
