/** What the chunks of each network that puts some take up here, so that no stranger fills the node alone. */
import { createTokenBuckets, OwnerBook } from '@tarvesk/basics';
import { roomOf } from './backstop.ts';

/** Each chunk costs a kilobyte of memory. */
const MAX_CHUNKS = 200_000;
/** Of the node's own disk. What is beyond it goes to drives only. */
const DISK_SHARE = 1 / 4;
/** Owners that have nothing here yet: anybody can make up names, and each stays in memory and on the disk. */
const NEW_OWNERS = { size: 10_000, fillMs: 24 * 60 * 60 * 1000 };

export class Shares {
  readonly #disk: OwnerBook;
  readonly #records = new OwnerBook({ entries: MAX_CHUNKS });
  readonly #newOwners = createTokenBuckets(NEW_OWNERS);

  /** 0 for a node without a ceiling. */
  constructor(diskBytes: number) {
    this.#disk = new OwnerBook(diskBytes > 0 ? { bytes: diskBytes * DISK_SHARE } : {});
  }

  /** `sign` is 1 for a chunk that comes, and -1 for one that goes. */
  change(from: string | undefined, size: number, sign: 1 | -1): void {
    for (const book of [this.#disk, this.#records]) book.change(from, roomOf(size), sign);
  }

  mayBringOwner = (from: string | undefined): boolean => from === undefined || this.#newOwners(from);
  mayBringAnother = (from: string | undefined): boolean => this.#records.hasRoom(from, 0);
  hasRoomOnDisk = (from: string | undefined, size: number): boolean => this.#disk.hasRoom(from, roomOf(size));
}
