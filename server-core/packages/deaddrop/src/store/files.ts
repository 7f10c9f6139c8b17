/** The store's files: for each packet one with its bytes and one with its metadata, and one for each ACK. */
import { mkdirSync, readdirSync, readFileSync, statSync, unlinkSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isMsgId } from '@tarvesk/network';
import { type Known, readKnown, type StoredFiles, saveKnown } from './known.ts';
import type { AckRecord, BlobMeta } from './types.ts';

const KINDS = { blobs: '.bin', meta: '.json', acks: '.json' } as const;
type Kind = keyof typeof KINDS;

export class BlobFiles {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
    for (const kind of Object.keys(KINDS)) mkdirSync(join(folder, kind), { recursive: true, mode: 0o700 });
  }

  /** Writes a packet. Resolves once the packet would survive a power cut. A failed write leaves no file. */
  async write(msgId: string, blob: Uint8Array, meta: BlobMeta): Promise<void> {
    const options = { flush: true, mode: 0o600 };
    // Both files are written at the same time, so that they wait for the disk only once.
    const written = await Promise.allSettled([
      writeFile(this.#path('blobs', msgId), blob, options),
      writeFile(this.#path('meta', msgId), JSON.stringify(meta), options),
    ]);
    const failed = written.find((result) => result.status === 'rejected');
    if (!failed) return;
    this.remove(msgId);
    throw failed.reason;
  }

  /** Tries whether the disk can be written. Throws when it can't. */
  async tryDisk(): Promise<void> {
    const file = join(this.#folder, 'blobs', '.try');
    try {
      await writeFile(file, Buffer.alloc(4096), { flush: true, mode: 0o600 });
    } finally {
      removeFile(file);
    }
  }

  async read(msgId: string): Promise<Buffer | undefined> {
    try {
      return await readFile(this.#path('blobs', msgId));
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  remove(msgId: string): void {
    removeFile(this.#path('meta', msgId));
    removeFile(this.#path('blobs', msgId));
  }

  /** Saves a recipient's confirmation. False when the disk is full or fails. */
  writeAck(msgId: string, ack: AckRecord): boolean {
    try {
      writeFileSync(this.#path('acks', msgId), JSON.stringify(ack), { mode: 0o600 });
      return true;
    } catch {
      return false;
    }
  }

  removeAck(msgId: string): void {
    removeFile(this.#path('acks', msgId));
  }

  /** Saves an index of all packets for the next start. The index no longer counts once a file is added or removed. */
  saveKnown(known: Known): void {
    try {
      saveKnown(this.#knownFile(), this.#state(), known);
    } catch {
      // On a full disk there is no index, and the next start reads every file.
    }
  }

  #knownFile = (): string => join(this.#folder, 'known.jsonl');

  #state(): string {
    const timeOf = (kind: string) => statSync(join(this.#folder, kind), { bigint: true }).mtimeNs;
    return Object.keys(KINDS)
      .map((kind) => `${kind} ${timeOf(kind)}`)
      .join();
  }

  load(): StoredFiles {
    return readKnown(this.#knownFile(), this.#state()) ?? this.#readAll();
  }

  /** Reads every file, and removes those that an interrupted `put` or `ack` has left. */
  #readAll(): StoredFiles {
    const acks = this.#records<AckRecord>('acks', (msgId) => this.removeAck(msgId));
    const acked = new Set(acks.map(([msgId]) => msgId));
    const unclear = new Set(this.#ids('blobs'));
    const meta = this.#records<BlobMeta>(
      'meta',
      (msgId) => this.remove(msgId),
      (msgId) => unclear.delete(msgId) && !acked.has(msgId),
    );
    // Packets without metadata are removed, since nobody could fetch them.
    for (const msgId of unclear) this.remove(msgId);
    return { meta: meta.filter(([msgId, { size }]) => this.#isWhole(msgId, size)), acks };
  }

  /** Removes a packet if a power cut has left only a part of it. */
  #isWhole(msgId: string, size: number): boolean {
    const isWhole = statSync(this.#path('blobs', msgId)).size === size;
    if (!isWhole) this.remove(msgId);
    return isWhole;
  }

  #path = (kind: Kind, msgId: string): string => {
    // Ids come from strangers, and one such as "../x" could lead to any file.
    if (!isMsgId(msgId)) throw new RangeError('not a blob id');
    return join(this.#folder, kind, msgId + KINDS[kind]);
  };

  #ids(kind: Kind): string[] {
    return readdirSync(join(this.#folder, kind))
      .filter((name) => name.endsWith(KINDS[kind]))
      .map((name) => name.slice(0, -KINDS[kind].length))
      .filter(isMsgId);
  }

  /**
   * Reads records, and removes those that a crash has cut off: no sender was told that they are safe. A file that the
   * disk can't read stays, since its record may be whole.
   */
  #records<Record>(
    kind: 'meta' | 'acks',
    remove: (msgId: string) => void,
    isWanted: (msgId: string) => boolean = () => true,
  ): [msgId: string, record: Record][] {
    const found: [string, Record][] = [];
    for (const msgId of this.#ids(kind)) {
      if (!isWanted(msgId)) {
        remove(msgId);
        continue;
      }
      try {
        found.push([msgId, JSON.parse(readFileSync(this.#path(kind, msgId), 'utf8'))]);
      } catch (error) {
        if (error instanceof SyntaxError) remove(msgId);
      }
    }
    return found;
  }
}

const isMissing = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'ENOENT';

/** Removes a file that may be missing. `rmSync` does the same, but takes three times as long. */
function removeFile(path: string): void {
  try {
    unlinkSync(path);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}
