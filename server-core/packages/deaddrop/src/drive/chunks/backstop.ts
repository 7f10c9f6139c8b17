/** The backstop is a node's own folder of chunks: an upload is safe there even if no volunteer's drive takes it. */
import { existsSync, mkdirSync, opendirSync, rmSync, statSync } from 'node:fs';
import { open, opendir, readFile, rename, rm, stat, statfs, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurnByName, joinedAfresh } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { MAX_CHUNK_BYTES } from '@tarvesk/network';
import { type Chunk, checkedChunk, type Log } from '../types.ts';

const FILE = /^([0-9a-f]{64})\.bin$/;
const HALF_WRITTEN = /^[0-9a-f]{64}\.[0-9a-f]+\.tmp$/;

/**
 * How much of its disk a node leaves free: 2 %, but no more than this. It needs the room to note whose chunks it has.
 */
const RESERVE_BYTES = 512 * 1024 * 1024;
const ROOM_MS = 1000;

export class Backstop {
  readonly dir: string;
  /** The most bytes in the folder; 0 for no limit. */
  readonly cap: number;
  bytes = 0;
  count = 0;
  readonly #log: Log;
  /**
   * Writing and removing a chunk's file take turns. Otherwise an upload could be confirmed while its file is removed.
   */
  readonly #inTurn = inTurnByName();
  /** How many bytes the disk could still take at the time `at`. */
  #room = { at: 0, bytes: 0 };
  #isFullTold = false;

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

  /** Writes a chunk. It survives a power cut once `synced` has resolved. False when the disk is full or failing. */
  put = (chunk: Chunk): Promise<boolean> => this.#inTurn(chunk.id, () => this.#put(chunk)).catch(() => false);

  /** Reads a chunk. A file that no longer matches its id is removed, so that the next upload or copy replaces it. */
  async get(chunkId: string): Promise<Chunk | undefined> {
    const chunk = await this.#read(chunkId);
    if (chunk !== 'rotten') return chunk;
    return this.#inTurn(chunkId.toLowerCase(), async () => {
      // An upload may have replaced the damaged file by now.
      const present = await this.#read(chunkId);
      if (present !== 'rotten') return present;
      this.#log(`[drive] испорченный файл чанка ${chunkId.slice(0, 12)}… удалён`);
      await this.#delete(chunkId);
      return undefined;
    });
  }

  /**
   * Removes a chunk. False when that has failed, or when `isNeeded` says at the last moment that the chunk must stay.
   */
  delete = (chunkId: string, isNeeded = () => false): Promise<boolean> =>
    this.#inTurn(chunkId.toLowerCase(), async () => !isNeeded() && this.#delete(chunkId));

  /** When the chunk was last uploaded, and its size. */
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

  async #read(chunkId: string): Promise<Chunk | 'rotten' | undefined> {
    const bytes = await readFile(this.#path(chunkId)).catch(() => undefined);
    return bytes && (checkedChunk(chunkId, bytes) ?? 'rotten');
  }

  async #delete(chunkId: string): Promise<boolean> {
    const path = this.#path(chunkId);
    const file = await stat(path).catch(() => undefined);
    if (!file) return true;
    try {
      await rm(path);
    } catch {
      return false;
    }
    this.#count(-file.size, -1);
    return true;
  }

  async #put({ id, bytes }: Chunk): Promise<boolean> {
    const path = this.#path(id);
    if (existsSync(path)) {
      const held = await readFile(path).catch(() => undefined);
      if (held?.equals(bytes)) {
        // Clean-ups remove old files. So a repeated upload renews the file's date.
        const now = new Date();
        await utimes(path, now, now).catch(() => {});
        return true;
      }
      if (held && !(await this.#delete(id))) return false;
    }
    const room = bytes.length;
    if (this.cap > 0 && this.bytes + room > this.cap) return false;
    if (!(await this.#fits(room))) return false;
    // The bytes are counted before they are written. Otherwise several uploads at once could exceed the limit together.
    this.#count(room, 1);
    const temporary = join(this.dir, `${id}.${randomHex(6)}.tmp`);
    try {
      await writeFile(temporary, bytes, { flag: 'wx', mode: 0o600, flush: true });
      await rename(temporary, path);
      return true;
    } catch (error) {
      this.#count(-room, -1);
      await rm(temporary, { force: true }).catch(() => {});
      throw error;
    }
  }

  async #fits(bytes: number): Promise<boolean> {
    const now = Date.now();
    if (Math.abs(now - this.#room.at) > ROOM_MS) {
      const { bavail, blocks, bsize } = await statfs(this.dir);
      const room = bavail * bsize - Math.min(RESERVE_BYTES, blocks * bsize * 0.02);
      this.#room = { at: now, bytes: room };
      if (room > MAX_CHUNK_BYTES) this.#isFullTold = false;
    }
    this.#room.bytes -= bytes;
    if (this.#room.bytes >= 0) return true;
    if (!this.#isFullTold) this.#log('[drive] диск узла почти полон: новые чанки берут только диски');
    this.#isFullTold = true;
    return false;
  }

  /** Makes new files survive a power cut. Calls at the same time share one sync. */
  readonly synced = joinedAfresh(async (): Promise<void> => {
    const folder = await open(this.dir, 'r').catch(() => undefined);
    // Some systems can't sync a folder.
    await folder?.sync().catch(() => {});
    await folder?.close();
  });
}
