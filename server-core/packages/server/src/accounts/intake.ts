/** How much each user and each homeserver brings in a day, so that nobody takes the room that the others need. */
import { statfsSync } from 'node:fs';
import { AppError, BoundedMap, DAY_MS, type Owner, OwnerTree, senderOf } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

const MAX_PAYERS = 100_000;
/** Of the whole. While so much is free, no user's share counts. */
const PLENTY = 1 / 8;
/** For all other homeservers together: the rest is for the users here. */
const FOR_PEERS = 1 / 2;
const MEASURE_MS = 10_000;
/** Of what is needful, also on a disk without room: the ids of fifty thousand erased messages, or two thousand keys. */
const ALWAYS_NEEDFUL = 1024 * 1024;

export interface Room {
  readonly free: number;
  readonly total: number;
}

/** Who brings something: a user of this server, or a user of another one. */
export interface Payer {
  readonly owner: Owner;
  readonly isPeer: boolean;
}

export const userPays = (userId: string): Payer => ({ owner: [userId], isPeer: false });
export const peerPays = (domain: string, userId?: string): Payer => ({
  owner: senderOf(domain, userId),
  isPeer: true,
});

interface IntakeOptions {
  readonly now: () => number;
  /** Looks at the disk where the database is. */
  readonly disk: () => Room;
  /** Then he may fill the room for files to the last byte. */
  readonly hasOneUser?: () => boolean;
}

export function createIntake({ now, disk, hasOneUser = () => false }: IntakeOptions) {
  const newcomers = new BoundedMap<string, Owner>({ max: MAX_PAYERS, ttlMs: DAY_MS, now });

  /** Everybody may bring `always`, whatever is free; but not for each of his names. */
  function createBook(always = 0, hasOneOwner = () => false) {
    let [users, peers] = [new OwnerTree(), new OwnerTree()];
    let since = now();
    const ownerOf = ({ owner, isPeer }: Payer): Owner =>
      isPeer ? owner : [...(newcomers.get(owner[0] ?? '') ?? []), ...owner];

    function keepToDay(): void {
      if (Math.abs(now() - since) >= DAY_MS) {
        [users, peers] = [new OwnerTree(), new OwnerTree()];
        since = now();
      }
      // Another homeserver names its users itself.
      if (peers.names > MAX_PAYERS) peers.fade(1, (peers.weight / MAX_PAYERS) * 8);
    }

    return {
      /** How much all other homeservers may still bring of what is free. */
      leftForPeers: (free: number): number => (peers.weight + free) * FOR_PEERS - peers.weight,
      hasRoom(payer: Payer, bytes: number, { free, total }: Room): boolean {
        keepToDay();
        if (free - bytes >= total * PLENTY) return true;
        const [owner, tree] = [ownerOf(payer), payer.isPeer ? peers : users];
        if (bytes <= Math.max(always - tree.weightOf(owner.slice(0, 1)), tree.roomFor(owner, free)))
          return true;
        return !payer.isPeer && bytes <= free && hasOneOwner();
      },
      /** Less than nothing for what has not become a file. */
      add(payer: Payer, bytes: number): void {
        if (payer.owner[0]) (payer.isPeer ? peers : users).add(ownerOf(payer), bytes);
      },
    };
  }

  /** Media files, whose room is the limit on the storage. */
  const files = createBook(0, hasOneUser);
  let measured = { free: 0, total: 0, at: Number.NEGATIVE_INFINITY };

  function createRecords(always?: number) {
    const book = createBook(always);
    const records = {
      /**
       * Throws when the payer has had his share; the same request may succeed later. For a homeserver the share always
       * counts: what is honestly written in a day is far less.
       */
      assertRoom(payer: Payer): void {
        if (Math.abs(now() - measured.at) > MEASURE_MS) measured = { ...disk(), at: now() };
        const { free, total } = measured;
        const room = payer.isPeer
          ? { free: book.leftForPeers(free), total: Number.POSITIVE_INFINITY }
          : { free, total };
        if (book.hasRoom(payer, 1, room)) return;
        throw new AppError('На сервере мало места, а от вас сегодня пришло очень много. Попробуйте завтра', {
          status: 503,
        });
      },
      add(payer: Payer, bytes: number): void {
        // However fast it comes, until the next look at the disk.
        measured.free -= bytes;
        book.add(payer, bytes);
      },
      /** Both, for a value that is about to be stored. */
      take(payer: Payer, value: unknown): void {
        records.assertRoom(payer);
        records.add(payer, JSON.stringify(value)?.length ?? 0);
      },
    };
    return records;
  }
  return {
    files,
    /** Messages and whatever else the database keeps. */
    records: createRecords(),
    /**
     * What is noted of erased messages, and the keys of rooms. Apart, or who has filled his part could not make room again,
     * and would leave a group unreadable.
     */
    needful: createRecords(ALWAYS_NEEDFUL),
    /** New accounts of one network share one part: else it would grow with each of them. */
    joins: (userId: string, address: string): void => void newcomers.set(userId, networkOf(address)),
  };
}

export type Intake = ReturnType<typeof createIntake>;

export function diskOf(folder: string): Room {
  const { bavail, blocks, bsize } = statfsSync(folder);
  return { free: bavail * bsize, total: blocks * bsize };
}
