/** Packs a backup into one sequence of bytes: a short head, the database, and the list of media files. */
import { createReadStream, statSync } from 'node:fs';
import { AppError } from '@tarvesk/basics';

const MAGIC = Buffer.from('TKBK1');
const HEAD_BYTES = MAGIC.length + 8;

function headFor(databaseBytes: number): Buffer {
  const length = Buffer.alloc(8);
  length.writeBigUInt64BE(BigInt(databaseBytes));
  return Buffer.concat([MAGIC, length]);
}

/** Reads the database's length from the first bytes of a backup. */
function databaseLength(head: Uint8Array): number {
  const bytes = Buffer.from(head.buffer, head.byteOffset, head.byteLength);
  if (bytes.length < HEAD_BYTES || !bytes.subarray(0, MAGIC.length).equals(MAGIC)) {
    throw new AppError('не копия базы Тарвеска');
  }
  return Number(bytes.readBigUInt64BE(MAGIC.length));
}

export const packBackup = (database: Uint8Array, index: Uint8Array): Buffer =>
  Buffer.concat([headFor(database.length), database, index]);

export function unpackBackup(bytes: Uint8Array): { db: Uint8Array; index: Uint8Array } {
  const end = HEAD_BYTES + databaseLength(bytes.subarray(0, HEAD_BYTES));
  return { db: bytes.subarray(HEAD_BYTES, end), index: bytes.subarray(end) };
}

/** Packs a backup piece by piece, for files that don't fit into the memory. */
export async function* streamBackup(database: string, index: string | null): AsyncGenerator<Buffer> {
  yield headFor(statSync(database).size);
  yield* createReadStream(database) as AsyncIterable<Buffer>;
  if (index) yield* createReadStream(index) as AsyncIterable<Buffer>;
}

/** Unpacks a backup that comes piece by piece. `write` stores each piece. */
export async function splitBackup(
  pieces: AsyncIterable<Uint8Array>,
  write: { database(piece: Uint8Array): Promise<unknown>; index(piece: Uint8Array): Promise<unknown> },
): Promise<void> {
  let head = Buffer.alloc(0);
  let left = -1;
  for await (let piece of pieces) {
    if (left < 0) {
      head = Buffer.concat([head, piece]);
      if (head.length < HEAD_BYTES) continue;
      left = databaseLength(head);
      piece = head.subarray(HEAD_BYTES);
    }
    const ofDatabase = piece.subarray(0, left);
    left -= ofDatabase.length;
    if (ofDatabase.length > 0) await write.database(ofDatabase);
    if (piece.length > ofDatabase.length) await write.index(piece.subarray(ofDatabase.length));
  }
  if (left !== 0) throw new AppError('копия базы неполная');
}
