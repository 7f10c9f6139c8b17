/** What the chunks of each network that puts some take up here, so that no stranger fills the node alone. */
import { OwnerBook } from '@tarvesk/basics';
import { roomOf } from './backstop.ts';

/** Each chunk costs a kilobyte of memory. */
const MAX_CHUNKS = 200_000;
/** Of the node's own disk. What is beyond it goes to drives only. */
const DISK_SHARE = 1 / 4;

export class Shares {
  readonly #disk: OwnerBook;
  readonly #records = new OwnerBook({ bytes: Number.POSITIVE_INFINITY, entries: MAX_CHUNKS });

  /** 0 for a node without a ceiling. */
  constructor(diskBytes: number) {
    const bytes = diskBytes > 0 ? diskBytes * DISK_SHARE : Number.POSITIVE_INFINITY;
    this.#disk = new OwnerBook({ bytes, entries: Number.POSITIVE_INFINITY });
  }

  /** `sign` is 1 for a chunk that comes, and -1 for one that goes. */
  change(from: string | undefined, size: number, sign: 1 | -1): void {
    for (const book of [this.#disk, this.#records])
      book.change(from, { bytes: sign * roomOf(size), entries: sign });
  }

  mayBringAnother = (from: string | undefined): boolean => this.#records.hasRoom(from, 0);
  hasRoomOnDisk = (from: string | undefined, size: number): boolean => this.#disk.hasRoom(from, roomOf(size));
}
