/** Where the copies of every chunk lie that this node coordinates. */

import { nextTurn } from '@tarvesk/crypto/next-turn';
import { isChunkId, isDriveId } from '../types.ts';
import { RecordFile, type RecordFormat } from './record-file.ts';

export interface CatalogRecord {
  /** Bytes of the chunk. */
  readonly size: number;
  /** Drives believed to hold a copy, in the order in which they got it. */
  readonly targets: readonly string[];
  /**
   * Drives that were replaced while away, and when. The time is negative where a copy may be that counts only once it is
   * stored again.
   */
  readonly gone?: ReadonlyMap<string, number>;
}

const SAVE_DELAY_MS = 2000;
const RECORDS_A_STEP = 2000;

const isList = (value: unknown): value is unknown[] => Array.isArray(value);

export class Catalog {
  readonly #records = new Map<string, CatalogRecord>();
  /** Each drive id once in memory, however many chunks name it. */
  readonly #drives = new Map<string, string>();
  readonly #file: RecordFile;

  constructor(path: string | undefined, log: (line: string) => void) {
    const format = this.#format();
    this.#file = new RecordFile({
      path,
      format,
      delayMs: SAVE_DELAY_MS,
      log,
      failure: '[drive] каталог не записан: ',
    });
    if (this.size > 0) log(`[drive] каталог загружен: ${this.size} чанк(ов)`);
  }

  get size(): number {
    return this.#records.size;
  }

  get = (chunkId: string): CatalogRecord | undefined => this.#records.get(chunkId);

  /** May be walked while records change. */
  [Symbol.iterator](): Iterator<[string, CatalogRecord]> {
    return this.#records.entries();
  }

  /** All drives that any chunk names or has named since the start. */
  drives = (): Iterable<string> => this.#drives.keys();

  hasNamed = (driveId: string): boolean => this.#drives.has(driveId);

  set(chunkId: string, record: CatalogRecord): void {
    this.#keep(chunkId, record);
    this.#file.changed(chunkId);
  }

  delete(chunkId: string): void {
    if (this.#records.delete(chunkId)) this.#file.changed(chunkId);
  }

  /** The drive is somewhere else, and only its new node says so. */
  doubt = async (driveId: string): Promise<void> => {
    if (!this.hasNamed(driveId)) return;
    let count = 0;
    for (const [chunkId, { size, targets, gone }] of this) {
      if (++count % RECORDS_A_STEP === 0) await nextTurn();
      if (!targets.includes(driveId) && !gone?.has(driveId)) continue;
      const left = targets.filter((id) => id !== driveId);
      this.set(chunkId, { size, targets: left, gone: new Map([...(gone ?? []), [driveId, -Date.now()]]) });
    }
    this.commitSoon();
  };

  commit = (): Promise<void> => this.#file.commit();
  commitSoon = (): void => this.#file.commitSoon();
  close = (): Promise<void> => this.#file.close();

  #keep(chunkId: string, { size, targets, gone }: CatalogRecord): void {
    const own = targets.map(this.#driveId);
    const record: CatalogRecord = gone?.size
      ? { size, targets: own, gone: new Map([...gone].map(([id, at]) => [this.#driveId(id), at])) }
      : { size, targets: own };
    this.#records.set(chunkId, record);
  }

  #driveId = (id: string): string => {
    const known = this.#drives.get(id);
    if (known !== undefined) return known;
    this.#drives.set(id, id);
    return id;
  };

  #format(): RecordFormat {
    const records = this.#records;
    let numbers = new Map<string, number>();
    /** The list of drives of the file that is being read. */
    let listed: unknown[] = [];

    const number = (id: string) => {
      if (!numbers.has(id)) numbers.set(id, numbers.size);
    };

    const readRecord = (chunkId: string, value: unknown) => {
      if (!isChunkId(chunkId) || !isList(value)) return;
      const [size, targets, gone] = value;
      const driveAt = (index: unknown) => listed[Number(index)];
      this.#keep(chunkId, {
        size: Number(size) || 0,
        targets: (isList(targets) ? targets : []).map(driveAt).filter(isDriveId),
        gone: goneOf(gone, driveAt),
      });
    };

    return {
      tail: '}}',
      ids: () => records.keys(),

      *head() {
        numbers = new Map();
        let count = 0;
        for (const { targets, gone } of records.values()) {
          for (const id of gone?.keys() ?? []) number(id);
          for (const id of targets) number(id);
          if (++count % RECORDS_A_STEP === 0) yield RECORDS_A_STEP;
        }
        return `{"v":2,"d":${JSON.stringify([...numbers.keys()])},"c":{`;
      },

      line(chunkId) {
        const record = records.get(chunkId);
        if (!record) return undefined;
        const { size, targets, gone } = record;
        // A drive that came after the head was written stands in the log.
        const indexes = targets.map((id) => numbers.get(id)).filter((index) => index !== undefined);
        const times = [...(gone ?? [])].map(([id, at]) => [numbers.get(id), at]);
        return `"${chunkId}":${JSON.stringify([size, indexes, Object.fromEntries(times)])}`;
      },

      readWhole(file) {
        const { v, d, c } = (file ?? {}) as { v?: unknown; d?: unknown; c?: unknown };
        if (v !== 2 || !isList(d) || typeof c !== 'object' || c === null) throw new Error('другая версия');
        listed = d;
        for (const [chunkId, value] of Object.entries(c)) readRecord(chunkId, value);
      },

      readRecord,

      logged(chunkId) {
        const record = records.get(chunkId);
        if (!record) return 'null';
        const { size, targets, gone } = record;
        return JSON.stringify([size, targets, Object.fromEntries(gone ?? [])]);
      },

      replay: (chunkId, value) => {
        if (value === null) records.delete(chunkId);
        else {
          const [size, targets, gone] = value as [number, string[], Record<string, number>];
          this.#keep(chunkId, { size, targets, gone: goneOf(gone, (id) => id) });
        }
      },
    };
  }
}

function goneOf(times: unknown, driveOf: (key: string) => unknown): Map<string, number> {
  const gone = new Map<string, number>();
  if (typeof times !== 'object' || times === null) return gone;
  for (const [key, at] of Object.entries(times)) {
    const id = driveOf(key);
    if (isDriveId(id)) gone.set(id, typeof at === 'number' ? at : Date.now());
  }
  return gone;
}
