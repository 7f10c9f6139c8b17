/** Writes a ZIP archive, so that making a release needs no tool that a machine may lack. */
import { crc32, deflateRawSync } from 'node:zlib';

export interface ZipFile {
  readonly name: string;
  readonly data: Uint8Array;
  /** Unix mode with the file's type; a plain file by default. */
  readonly mode?: number;
}

const PLAIN_FILE = 0o100644;
const DEFLATED = 8;
const UTF8_NAMES = 0x800;
/** All files bear the date 1980-01-01, so that the same content gives the same archive. */
const NO_DATE = 0x21;

/** The fields that the entry's own header and the central directory have in common. */
function shared(crc: number, packed: number, size: number, nameLength: number): Buffer {
  const fields = Buffer.alloc(26);
  fields.writeUInt16LE(20, 0);
  fields.writeUInt16LE(UTF8_NAMES, 2);
  fields.writeUInt16LE(DEFLATED, 4);
  fields.writeUInt16LE(NO_DATE, 8);
  fields.writeUInt32LE(crc, 10);
  fields.writeUInt32LE(packed, 14);
  fields.writeUInt32LE(size, 18);
  fields.writeUInt16LE(nameLength, 22);
  return fields;
}

const signature = (last: number, before: number): Buffer => Buffer.from([0x50, 0x4b, before, last]);

export function zip(files: readonly ZipFile[]): Buffer {
  const body: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, data, mode = PLAIN_FILE } of files) {
    const path = Buffer.from(name);
    const packed = deflateRawSync(data);
    const fields = shared(crc32(data), packed.length, data.length, path.length);
    const place = Buffer.alloc(14);
    place.writeUInt32LE((mode << 16) >>> 0, 6);
    place.writeUInt32LE(offset, 10);
    directory.push(signature(2, 1), Buffer.from([20, 3]), fields, place, path);
    const entry = [signature(4, 3), fields, path, packed];
    body.push(...entry);
    offset += entry.reduce((sum, { length }) => sum + length, 0);
  }
  const central = Buffer.concat(directory);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(files.length, 4);
  end.writeUInt16LE(files.length, 6);
  end.writeUInt32LE(central.length, 8);
  end.writeUInt32LE(offset, 12);
  return Buffer.concat([...body, central, signature(6, 5), end]);
}
