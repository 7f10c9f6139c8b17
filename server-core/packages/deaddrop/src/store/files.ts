/** The store's folders: for each blob one file with its bytes and one with what is known of it. */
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

  /** Resolves once a power cut can't take the blob any more. Of a failed write nothing is left. */
  async write(msgId: string, blob: Uint8Array, meta: BlobMeta): Promise<void> {
    const options = { flush: true, mode: 0o600 };
    // Together they wait for the disk once.
    const written = await Promise.allSettled([
      writeFile(this.#path('blobs', msgId), blob, options),
      writeFile(this.#path('meta', msgId), JSON.stringify(meta), options),
    ]);
    const failed = written.find((result) => result.status === 'rejected');
    if (!failed) return;
    this.remove(msgId);
    throw failed.reason;
  }

  /** Fails while nothing can be written. */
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

  /** False when the disk has no room or fails. */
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

  /** For the next start. After it, each file that comes or goes makes it void. */
  saveKnown(known: Known): void {
    try {
      saveKnown(this.#knownFile(), this.#state(), known);
    } catch {
      // On a full disk the next start reads every file.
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

  /** Clears away what an interrupted `put` or `ack` has left. */
  #readAll(): StoredFiles {
    const acks = this.#records<AckRecord>('acks', (msgId) => this.removeAck(msgId));
    const acked = new Set(acks.map(([msgId]) => msgId));
    const unclear = new Set(this.#ids('blobs'));
    const meta = this.#records<BlobMeta>(
      'meta',
      (msgId) => this.remove(msgId),
      (msgId) => unclear.delete(msgId) && !acked.has(msgId),
    );
    // Blobs without metadata.
    for (const msgId of unclear) this.remove(msgId);
    return { meta: meta.filter(([msgId, { size }]) => this.#isWhole(msgId, size)), acks };
  }

  /** Removes a blob of which a power cut has left a part. */
  #isWhole(msgId: string, size: number): boolean {
    const isWhole = statSync(this.#path('blobs', msgId)).size === size;
    if (!isWhole) this.remove(msgId);
    return isWhole;
  }

  #path = (kind: Kind, msgId: string): string => {
    // Ids come from strangers, and would otherwise lead to any file.
    if (!isMsgId(msgId)) throw new RangeError('not a blob id');
    return join(this.#folder, kind, msgId + KINDS[kind]);
  };

  #ids(kind: Kind): string[] {
    return readdirSync(join(this.#folder, kind))
      .filter((name) => name.endsWith(KINDS[kind]))
      .map((name) => name.slice(0, -KINDS[kind].length))
      .filter(isMsgId);
  }

  /** Half a record was never confirmed to anybody; one that can't be read just now may be whole, and stays. */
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

/** The runtime's own way to remove whatever is there takes three times as long. */
function removeFile(path: string): void {
  try {
    unlinkSync(path);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}
