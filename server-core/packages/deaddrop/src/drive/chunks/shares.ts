/** Shares out a node's room for chunks. A stored chunk is never removed for a new one, so newcomers keep some room. */
import { getHeapStatistics } from 'node:v8';
import { createPace, DAY_MS, OwnerTree } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { roomOf } from './backstop.ts';

/** The share of memory for the records of chunks. */
const MEMORY_SHARE = 1 / 4;
const RECORD_BYTES = 1024;
/** The most new owners in a day. Strangers can invent names, and each one takes up memory and disk. */
const NEW_OWNERS = { most: 100_000, ms: DAY_MS };

/** A limited room. `from` is the sender's network; undefined for the homeserver on this machine, which has no limit. */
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

  /** `diskBytes` is 0 for a node without a limit. */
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
