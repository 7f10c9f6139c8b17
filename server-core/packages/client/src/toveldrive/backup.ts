/** Cuts data into sealed chunks for the distributed drive, and joins them again. Nodes see ciphertext only. */
import { AppError, inSlices } from '@tarvesk/basics';
import { decryptBlob, encryptBlob } from '@tarvesk/crypto';
import { bytesToHex, concatBytes, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

/** The length of a chunk: a volunteer's line at home has to bring it back within seconds. */
const SLICE_BYTES = 2 * 1024 * 1024;

export interface DriveChunk {
  /** The hash of the ciphertext, by which nodes name it. */
  readonly id: string;
  readonly nonce: string;
  /** The number of bytes before sealing. */
  readonly len: number;
}

export interface DriveFileManifest {
  readonly v: 1;
  readonly createdAt: number;
  readonly total: number;
  /** The file's chunks, in their order. */
  readonly chunks: readonly DriveChunk[];
}

/** What a device needs to find a backup. `id` names the chunk that lists all others. */
export interface DrivePointer {
  readonly id: string;
  readonly nonce: string;
  /** Every chunk of the backup, the manifest last. Pointers of earlier versions lack it. */
  readonly chunkIds?: readonly string[];
}

/** Stores a chunk, and gives the id under which it is found. Null: no node has taken it. */
export type PutChunk = (ciphertext: Uint8Array) => Promise<string | null>;
export type GetChunk = (id: string) => Promise<Uint8Array | null>;

/** The key of all backups of an account. Each of its devices has the same one, also after a recovery. */
export const deriveBackupKey = (identityPrivateKey: Uint8Array): Uint8Array =>
  sha256(concatBytes(identityPrivateKey, utf8('tarvesk/toveldrive/v1')));

export const chunkIdsOf = ({ chunks }: DriveFileManifest): string[] => chunks.map(({ id }) => id);

async function putSealed(
  bytes: Uint8Array,
  key: Uint8Array,
  putChunk: PutChunk,
  failure: string,
): Promise<Pick<DriveChunk, 'id' | 'nonce'>> {
  const { ciphertext, nonce } = encryptBlob(bytes, key);
  const id = await putChunk(ciphertext);
  if (!id) throw new AppError(failure, { code: 'no-drive' });
  return { id, nonce: bytesToHex(nonce) };
}

/** Seals and stores data as it comes, so that a large file is never in memory as a whole. */
export async function putWindows(
  windows: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  key: Uint8Array,
  putChunk: PutChunk,
): Promise<Pick<DriveFileManifest, 'total' | 'chunks'>> {
  const chunks: DriveChunk[] = [];
  let total = 0;
  for await (const window of windows) {
    for (const bytes of inSlices(window, SLICE_BYTES))
      chunks.push({ ...(await putSealed(bytes, key, putChunk, 'putChunk failed')), len: bytes.length });
    total += window.length;
  }
  return { total, chunks };
}

export async function backupBytes(
  bytes: Uint8Array,
  key: Uint8Array,
  putChunk: PutChunk,
  { createdAt = 0 } = {},
): Promise<DriveFileManifest> {
  return { v: 1, createdAt, ...(await putWindows([bytes], key, putChunk)) };
}

/** Fetches the chunks of a file, opens and joins them. Raises when one is missing or damaged. */
export async function restoreBytes(
  manifest: DriveFileManifest,
  key: Uint8Array,
  getChunk: GetChunk,
): Promise<Uint8Array> {
  if (!Array.isArray(manifest?.chunks)) throw new AppError('bad manifest', { code: 'damaged' });
  const parts: Uint8Array[] = [];
  for (const { id, nonce } of manifest.chunks) {
    const ciphertext = await getChunk(id);
    if (!ciphertext) throw new AppError(`missing chunk ${id}`, { code: 'no-drive' });
    parts.push(decryptBlob(key, hexToBytes(nonce), new Uint8Array(ciphertext)));
  }
  return concatBytes(...parts);
}

export const sealManifest = (
  manifest: DriveFileManifest,
  key: Uint8Array,
  putChunk: PutChunk,
): Promise<DrivePointer> =>
  putSealed(utf8(JSON.stringify(manifest)), key, putChunk, 'putChunk manifest failed');

const readJson = (bytes: Uint8Array) => JSON.parse(new TextDecoder().decode(bytes));

export async function openManifest(
  pointer: DrivePointer,
  key: Uint8Array,
  getChunk: GetChunk,
): Promise<DriveFileManifest> {
  const ciphertext = await getChunk(pointer.id);
  if (!ciphertext) throw new AppError('manifest chunk missing', { code: 'no-drive' });
  return readJson(decryptBlob(key, hexToBytes(pointer.nonce), new Uint8Array(ciphertext)));
}

export async function backupJSON(
  value: unknown,
  key: Uint8Array,
  putChunk: PutChunk,
  options?: { readonly createdAt?: number },
): Promise<DrivePointer & { readonly chunkIds: readonly string[] }> {
  const manifest = await backupBytes(utf8(JSON.stringify(value)), key, putChunk, options);
  const pointer = await sealManifest(manifest, key, putChunk);
  return { ...pointer, chunkIds: [...chunkIdsOf(manifest), pointer.id] };
}

/** Opens a backup. Gives the ids of its chunks as well, which older pointers lack. */
export async function openBackup(
  pointer: DrivePointer,
  key: Uint8Array,
  getChunk: GetChunk,
): Promise<{ value: unknown; chunkIds: string[] }> {
  const manifest = await openManifest(pointer, key, getChunk);
  const value: unknown = readJson(await restoreBytes(manifest, key, getChunk));
  return { value, chunkIds: [...chunkIdsOf(manifest), pointer.id] };
}

export const restoreJSON = async (
  pointer: DrivePointer,
  key: Uint8Array,
  getChunk: GetChunk,
): Promise<unknown> => (await openBackup(pointer, key, getChunk)).value;
