/** How much each user and each homeserver brings in a day, so that nobody takes the room that the others need. */
import { AppError, DAY_MS, type Owner, OwnerTree, type Room, senderOf } from '@tarvesk/basics';
import { fieldsOf, listOf } from '@tarvesk/wire';

const MAX_PAYERS = 100_000;
/** For all other homeservers together: the rest is for the users here. */
const FOR_PEERS = 1 / 2;
const MEASURE_MS = 10_000;
/** Of what is needful, also on a disk without room: a chat of 20,000 messages and 5,000 files that is erased here and elsewhere. */
const ALWAYS_NEEDFUL = 8 * 1024 * 1024;
/** What the database takes for a row beside its text. */
export const ROW_BYTES = 100;

/** In such notes each item of a list gets a row of its own. */
const rowsIn = (value: unknown): number =>
  [value, ...Object.values(fieldsOf(value))].reduce<number>((rows, part) => rows + listOf(part).length, 1);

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
  /** All accounts of one network share one part: else it would grow with each of them. */
  readonly cameFrom?: (userId: string) => string | null;
}

export function createIntake({ now, disk, cameFrom = () => null }: IntakeOptions) {
  /** Everybody may bring `always`, whatever is free; but not for each of his names. */
  function createBook(always = 0) {
    let [users, peers] = [new OwnerTree(), new OwnerTree()];
    let since = now();
    function ownerOf({ owner, isPeer }: Payer): Owner {
      const network = !isPeer && cameFrom(owner[0] ?? '');
      return network ? [network, ...owner] : owner;
    }

    function keepToDay(): void {
      if (Math.abs(now() - since) >= DAY_MS) {
        [users, peers] = [new OwnerTree(), new OwnerTree()];
        since = now();
      }
      // Another homeserver names its users itself.
      if (peers.names > MAX_PAYERS) peers.fade(1, (peers.weight / MAX_PAYERS) * 8);
    }

    return {
      /** Of what was free when the day began. */
      roomForPeers(free: number): Room {
        const total = (peers.weight + free) * FOR_PEERS;
        return { free: total - peers.weight, total };
      },
      hasRoom(payer: Payer, bytes: number, room: Room): boolean {
        keepToDay();
        const [owner, tree] = [ownerOf(payer), payer.isPeer ? peers : users];
        return bytes <= always - tree.weightOf(owner.slice(0, 1)) || tree.hasRoom(owner, bytes, room);
      },
      /** Less than nothing for what has not become a file. */
      add(payer: Payer, bytes: number): void {
        if (payer.owner[0]) (payer.isPeer ? peers : users).add(ownerOf(payer), bytes);
      },
    };
  }

  let measured = { free: 0, total: 0, at: Number.NEGATIVE_INFINITY };
  function measure(): typeof measured {
    if (Math.abs(now() - measured.at) > MEASURE_MS) measured = { ...disk(), at: now() };
    return measured;
  }

  function createRecords(always = 0, weigh = (_: unknown): number => 0) {
    const book = createBook(always);
    const records = {
      /** Throws when the payer has had his share; the same request may succeed later. */
      assertRoom(payer: Payer): void {
        const { free } = measure();
        if (book.hasRoom(payer, 1, payer.isPeer ? book.roomForPeers(free) : measured)) return;
        throw new AppError(
          free < 1
            ? 'На диске сервера нет места'
            : 'На сервере мало места, а от вас сегодня пришло очень много. Попробуйте завтра',
          { status: 503, code: 'not-stored' },
        );
      },
      add(payer: Payer, bytes: number): void {
        // However fast it comes, until the next look at the disk.
        measured.free -= bytes;
        book.add(payer, bytes);
      },
      /** Both, for a value that is about to be stored. */
      take(payer: Payer, value: unknown): void {
        records.assertRoom(payer);
        records.add(payer, (JSON.stringify(value)?.length ?? 0) + weigh(value));
      },
    };
    return records;
  }
  return {
    /** Media files, whose room is the limit on the storage. */
    files: createBook(),
    /** Messages and whatever else the database keeps. */
    records: createRecords(),
    /**
     * What is noted of erased messages, and the keys of rooms. Apart, or who has filled his part could not make room again,
     * and would leave a group unreadable.
     */
    needful: createRecords(ALWAYS_NEEDFUL, (notes) => ROW_BYTES * rowsIn(notes)),
  };
}

export type Intake = ReturnType<typeof createIntake>;
