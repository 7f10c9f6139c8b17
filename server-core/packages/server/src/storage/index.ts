/** Media files, all of them encrypted by clients. They lie in one or several folders, and have one limit together. */
import { dirname, join } from 'node:path';
import { every, type PeriodicJob } from '@tarvesk/basics';
import { arrivalOps } from './arrivals.ts';
import { blobOps } from './blobs.ts';
import { coldOps } from './cold.ts';
import { INDEX_COPY, makeFolder, StorageCore, type StorageOptions } from './core.ts';
import { foreignId } from './foreign.ts';
import { retentionOps } from './retention.ts';
import { sendingOps } from './sendings.ts';
import { spaceOps } from './space.ts';
import { streamOps } from './streams.ts';
import { uploadOps } from './uploads.ts';

export { createMediaAccess, type MediaAccess } from './access.ts';
export type { ColdMove } from './cold.ts';
export { INDEX_COPY, INDEX_FILE, roomForFiles, type StorageOptions } from './core.ts';
export { foreignId } from './foreign.ts';
export {
  COLD_CHUNK,
  type ColdChunk,
  type ColdDescriptor,
  entryIn,
  MediaIndex,
  type MediaIndexEntry,
} from './media-index.ts';
export { type MediaReader, piecesOf } from './readers.ts';
export type { Incoming } from './streams.ts';
export { chatNamed, chatOf, type MediaTags } from './tags.ts';
export { type Pieces, serverOwner } from './uploads.ts';

const EXPIRE_UPLOADS_MS = 12 * 3_600_000;

function storageOps(core: StorageCore) {
  const space = spaceOps(core);
  const blobs = blobOps(core, space);
  const sendings = sendingOps(core, blobs);
  return {
    ...space,
    ...uploadOps(core, space, blobs),
    ...streamOps(core, space, blobs),
    ...arrivalOps(core, space, blobs),
    ...coldOps(core),
    ...sendings,
    ...retentionOps(core, sendings),
    requireRoomAhead: blobs.requireRoomAhead,
    putRaw: blobs.putRaw,
    _recoverFolder: blobs.recoverFolder,
  };
}

export interface StorageManager extends ReturnType<typeof storageOps> {}
export class StorageManager extends StorageCore {
  readonly #expiry: PeriodicJob;

  constructor(options: StorageOptions = {}) {
    super(options);
    Object.assign(this, storageOps(this));
    // An operator may have moved the files with their index, while the settings still name the old folder.
    for (const path of new Set([...this.paths, dirname(this.index.file)])) this._recoverFolder(path);
    this.expireUploads();
    this.#expiry = every('unfinished uploads', EXPIRE_UPLOADS_MS, () => this.expireUploads());
  }

  has(id: string): boolean {
    return this.index.has(id);
  }

  metaOf(id: string) {
    const entry = this.index.get(id);
    if (!entry) return null;
    const { nonce = '', mime = '', bytes, room = null, rdd = 0, dm = null, keep = false } = entry;
    return { nonce, mime, bytes, room, rdd, dm, keep };
  }

  touch(id: string): void {
    if (this.index.has(id)) this.index.touch(id, this.now());
  }

  /**
   * Marks files as kept, so that they don't go with their chat. The marks are safe on the disk when this returns. Gives
   * how many are new.
   */
  keepAll(ids: readonly string[]): number {
    return this.change(() => {
      let kept = 0;
      for (const id of ids) {
        const entry = this.index.get(id);
        if (!entry || entry.keep) continue;
        this.update(id, { keep: true });
        kept++;
      }
      return kept;
    });
  }

  /**
   * The id under which a file of the homeserver `origin` is stored; null stands for this one. Older releases have
   * stored such files under their plain ids, which no new file can get.
   */
  idOf(id: string, origin: string | null): string {
    if (!origin) return id;
    const foreign = foreignId(id, origin);
    return this.index.has(id) && !this.index.has(foreign) ? id : foreign;
  }

  addPath(path: string): string[] {
    if (!this.paths.includes(path)) {
      makeFolder(path);
      this._recoverFolder(path);
      this.paths.push(path);
    }
    return [...this.paths];
  }

  stats() {
    return {
      paths: [...this.paths],
      maxBytes: this.maxBytes,
      usedBytes: this.totalBytes(),
      count: this.count,
      perPath: Object.fromEntries(this.bytesPerFolder()),
      coldBytes: this.coldBytes,
      coldCount: this.coldCount,
      cachedCount: this.cachedCopies,
    };
  }

  /**
   * Where a copy of the index lies, if media files have a folder of their own. An operator may save only that folder.
   */
  get indexCopy(): string | null {
    const [folder = ''] = this.paths;
    return folder === dirname(this.index.file) ? null : join(folder, INDEX_COPY);
  }

  /** Writes what is still in memory. It may be called twice. */
  close(): void {
    this.#expiry.stop();
    this.index.close();
  }
}
