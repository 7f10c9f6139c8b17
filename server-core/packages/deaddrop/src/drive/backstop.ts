/** The node's own folder of chunks: what was uploaded here is safe before any volunteer's drive is asked. */
import { existsSync, mkdirSync, opendirSync, rmSync, statSync } from 'node:fs';
import { type FileHandle, open, opendir, readFile, rename, rm, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { randomHex } from '@tarvesk/crypto/bytes';
import { type Chunk, checkedChunk, type Log } from './types.ts';

const FILE = /^([0-9a-f]{64})\.bin$/;
const HALF_WRITTEN = /^[0-9a-f]{64}\.[0-9a-f]+\.tmp$/;

export class Backstop {
  readonly dir: string;
  /** Ceiling in bytes; 0 for none. */
  readonly cap: number;
  bytes = 0;
  count = 0;
  readonly #log: Log;
  /** Two puts of one chunk share one file. */
  readonly #writing = new Map<string, Promise<boolean>>();
  #folderSync: Promise<void> | undefined;
  #syncing: Promise<void> = Promise.resolve();

  constructor(dir: string, cap: number, log: Log) {
    this.dir = dir;
    this.cap = Math.max(0, Math.floor(cap) || 0);
    this.#log = log;
    mkdirSync(dir, { recursive: true });
    const folder = opendirSync(dir);
    for (let entry = folder.readSync(); entry; entry = folder.readSync()) {
      if (HALF_WRITTEN.test(entry.name)) rmSync(join(dir, entry.name), { force: true });
      const size = FILE.test(entry.name) && statSync(join(dir, entry.name), { throwIfNoEntry: false })?.size;
      if (typeof size !== 'number') continue;
      this.bytes += size;
      this.count++;
    }
    folder.closeSync();
    log(
      `[drive] локальное хранилище: ${dir} · чанков ${this.count} · байт ${this.bytes} · потолок ${this.cap}`,
    );
  }

  has = (chunkId: string): boolean => existsSync(this.#path(chunkId));

  /** True when the chunk is written; safe once `synced` has resolved. A full or failing disk gives false. */
  async put(chunk: Chunk): Promise<boolean> {
    const running = this.#writing.get(chunk.id);
    if (running) return running;
    const writing = this.#put(chunk)
      .catch(() => false)
      .finally(() => this.#writing.delete(chunk.id));
    this.#writing.set(chunk.id, writing);
    return writing;
  }

  /** Only what still is the chunk: a rotten file is removed, so that the next put or copy replaces it. */
  async get(chunkId: string): Promise<Chunk | undefined> {
    const bytes = await readFile(this.#path(chunkId)).catch(() => undefined);
    if (!bytes) return undefined;
    const chunk = checkedChunk(chunkId, bytes);
    if (chunk) return chunk;
    this.#log(`[drive] испорченный файл чанка ${chunkId.slice(0, 12)}… удалён`);
    await this.delete(chunkId);
    return undefined;
  }

  /** False only when the file could not be removed. */
  async delete(chunkId: string): Promise<boolean> {
    await this.#writing.get(chunkId);
    const path = this.#path(chunkId);
    const size = await stat(path).then(
      (file) => file.size,
      () => undefined,
    );
    if (size === undefined) return true;
    try {
      await rm(path);
    } catch {
      // Somebody else was faster, and has counted it.
      return !existsSync(path);
    }
    this.#count(-size, -1);
    return true;
  }

  /** When the chunk was last put, and its size. */
  fileOf = (chunkId: string): Promise<{ storedAt: number; size: number } | undefined> =>
    stat(this.#path(chunkId)).then(
      ({ mtimeMs, size }) => ({ storedAt: mtimeMs, size }),
      () => undefined,
    );

  async *ids(): AsyncGenerator<string> {
    for await (const { name } of await opendir(this.dir)) {
      const id = FILE.exec(name)?.[1];
      if (id) yield id;
    }
  }

  #path = (chunkId: string): string => join(this.dir, `${chunkId.toLowerCase()}.bin`);

  #count(bytes: number, files: number): void {
    this.bytes = Math.max(0, this.bytes + bytes);
    this.count = Math.max(0, this.count + files);
  }

  async #put({ id, bytes }: Chunk): Promise<boolean> {
    const path = this.#path(id);
    if (existsSync(path)) {
      const held = await readFile(path).catch(() => undefined);
      if (held?.equals(bytes)) {
        // The time of the last put is what a clean-up goes by.
        const now = new Date();
        await utimes(path, now, now).catch(() => {});
        return true;
      }
      if (held) {
        await rm(path);
        this.#count(-held.length, -1);
      }
    }
    if (this.cap > 0 && this.bytes + bytes.length > this.cap) return false;
    // Before the write: puts at the same time must not pass the ceiling together.
    this.#count(bytes.length, 1);
    const temporary = join(this.dir, `${id}.${randomHex(6)}.tmp`);
    let file: FileHandle | undefined;
    try {
      file = await open(temporary, 'wx', 0o600);
      await file.writeFile(bytes);
      await file.datasync();
      await rename(temporary, path);
      file.close().catch(() => {});
      return true;
    } catch (error) {
      this.#count(-bytes.length, -1);
      await file?.close().catch(() => {});
      await rm(temporary, { force: true }).catch(() => {});
      throw error;
    }
  }

  /** Makes the names of new files survive a power cut: all that wait share one sync. */
  synced(): Promise<void> {
    this.#folderSync ??= this.#syncing.then(async () => {
      this.#folderSync = undefined;
      const folder = await open(this.dir, 'r').catch(() => undefined);
      // Only some systems offer this.
      await folder?.sync().catch(() => {});
      await folder?.close();
    });
    this.#syncing = this.#folderSync;
    return this.#folderSync;
  }
}
