/** Reads release archives: stored and deflated entries of the ZIP format, with no tool that a machine may lack. */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';

const inflate = promisify(inflateRaw);

const END_OF_DIRECTORY = 0x06054b50;
const DIRECTORY_ENTRY = 0x02014b50;
const LOCAL_HEADER = 0x04034b50;
/** Bytes at the end of an archive that can hold the end record, with the longest possible comment. */
const END_WINDOW = 70_000;
const FILE_TYPE = 0o170000;
const FOLDER = 0o040000;
const LINK = 0o120000;
const AT_ONCE = 32;

interface Entry {
  readonly name: string;
  readonly mode: number;
  readonly method: number;
  readonly packed: number;
  readonly size: number;
  readonly offset: number;
}

function endOfDirectory(zip: Buffer): number {
  const first = Math.max(0, zip.length - END_WINDOW);
  for (let at = zip.length - 22; at >= first; at--) if (zip.readUInt32LE(at) === END_OF_DIRECTORY) return at;
  throw new Error('zip: нет EOCD');
}

function* entriesOf(zip: Buffer): Generator<Entry> {
  const end = endOfDirectory(zip);
  let at = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0; left--) {
    if (zip.readUInt32LE(at) !== DIRECTORY_ENTRY) throw new Error('zip: битая центральная директория');
    const nameEnd = at + 46 + zip.readUInt16LE(at + 28);
    yield {
      name: zip.toString('utf8', at + 46, nameEnd),
      mode: zip.readUInt32LE(at + 38) >>> 16,
      method: zip.readUInt16LE(at + 10),
      packed: zip.readUInt32LE(at + 20),
      size: zip.readUInt32LE(at + 24),
      offset: zip.readUInt32LE(at + 42),
    };
    at = nameEnd + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
}

async function contentOf(zip: Buffer, { name, method, packed, size, offset }: Entry): Promise<Uint8Array> {
  if (zip.readUInt32LE(offset) !== LOCAL_HEADER) throw new Error(`zip: битый локальный заголовок ${name}`);
  const start = offset + 30 + zip.readUInt16LE(offset + 26) + zip.readUInt16LE(offset + 28);
  if (start + packed > zip.length) throw new RangeError(`zip: архив обрывается на ${name}`);
  const data = zip.subarray(start, start + packed);
  if (method !== 0 && method !== 8) throw new Error(`zip: метод сжатия ${method} не поддержан (${name})`);
  const wrongSize = () => new Error(`zip: размер не сошёлся ${name}`);
  const content =
    method === 0
      ? data
      : await inflate(data, { maxOutputLength: size || 1 }).catch((error: unknown) => {
          throw error instanceof RangeError ? wrongSize() : error;
        });
  if (content.length !== size) throw wrongSize();
  return content;
}

/** Writes a file and waits until it is on the disk: after a power cut the new release could have empty files. */
async function writeSafely(path: string, content: Uint8Array, mode: number): Promise<void> {
  await writeFile(path, content, { mode, flush: true });
  await chmod(path, mode).catch(() => {});
}

/** Unpacks one entry. False when it is no file: folders are made, and links are left out. */
async function unpack(zip: Buffer, entry: Entry, folder: string): Promise<boolean> {
  const { name, mode } = entry;
  if (name.includes('..') || name.startsWith('/')) throw new Error(`zip: подозрительный путь ${name}`);
  const path = join(folder, name);
  const type = mode & FILE_TYPE;
  if (name.endsWith('/') || type === FOLDER) await mkdir(path, { recursive: true });
  if (name.endsWith('/') || type === FOLDER || type === LINK) return false;
  const content = await contentOf(zip, entry);
  await mkdir(dirname(path), { recursive: true });
  await writeSafely(path, content, mode & 0o111 ? 0o755 : 0o644);
  return true;
}

/** Unpacks an archive and returns the names of the written files. Fails if one of them would lie outside the folder. */
export async function unzipTo(zipPath: string, folder: string): Promise<string[]> {
  const zip = await readFile(zipPath);
  // Several workers unpack at once, and each takes its next entry from this list. After a failure the others stop too.
  const entries = entriesOf(zip);
  const isFile = new Map<string, boolean>();
  const unpackRest = async () => {
    for (const entry of entries) {
      isFile.set(entry.name, false);
      isFile.set(entry.name, await unpack(zip, entry, folder));
    }
  };
  // Several files are written at once. A disk takes about as long for many as for one.
  const ends = await Promise.allSettled(Array.from({ length: AT_ONCE }, unpackRest));
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
  return [...isFile].flatMap(([name, written]) => (written ? name : []));
}
