/** What strangers' chunks take up here. Stored ones never give way, each may be the only copy: so newcomers keep some room. */
import { getHeapStatistics } from 'node:v8';
import { createPace, DAY_MS, OwnerTree } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { roomOf } from './backstop.ts';

/** Of memory, for the records of chunks. */
const MEMORY_SHARE = 1 / 4;
const RECORD_BYTES = 1024;
/** Owners that have nothing here yet: anybody can make up names, and each stays in memory and on the disk. */
const NEW_OWNERS = { most: 100_000, ms: DAY_MS };

/** `from` is the network that brings something, and nothing for the homeserver beside this node: that has no share. */
class Room {
  readonly #most: number;
  readonly #strangers = new OwnerTree();
  #taken = 0;

  constructor(most: number) {
    this.#most = most;
  }

  change(from: string | undefined, by: number): void {
    this.#taken += by;
    if (from !== undefined) this.#strangers.add(networkOf(from), by);
  }

  fits(from: string | undefined, size: number): boolean {
    const room = { free: this.#most - this.#taken, total: this.#most };
    return from === undefined || this.#strangers.hasRoom(networkOf(from), size, room);
  }
}

export class Shares {
  readonly #disk: Room;
  readonly #records = new Room((getHeapStatistics().heap_size_limit * MEMORY_SHARE) / RECORD_BYTES);
  readonly #newOwners = createPace(NEW_OWNERS);

  /** 0 for a node without a ceiling. */
  constructor(diskBytes: number) {
    this.#disk = new Room(diskBytes || Number.MAX_SAFE_INTEGER);
  }

  /** `sign` is 1 for a chunk that comes, and -1 for one that goes. */
  change(from: string | undefined, size: number, sign: 1 | -1): void {
    this.#disk.change(from, sign * roomOf(size));
    this.#records.change(from, sign);
  }

  mayBringOwner = (from: string | undefined): boolean =>
    from === undefined || this.#newOwners(networkOf(from));
  mayBringAnother = (from: string | undefined): boolean => this.#records.fits(from, 1);
  hasRoomOnDisk = (from: string | undefined, size: number): boolean => this.#disk.fits(from, roomOf(size));
}
