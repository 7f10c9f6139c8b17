/**
 * Counts what each user and each other homeserver stores here in a day, so that nobody takes the room that others need.
 */
import { AppError, DAY_MS, type Owner, OwnerTree, type Room, senderOf } from '@tarvesk/basics';
import { fieldsOf, listOf } from '@tarvesk/wire';

const MAX_PAYERS = 100_000;
/** All other homeservers together may take this part of the free room. The rest is for the users of this homeserver. */
const FOR_PEERS = 1 / 2;
const MEASURE_MS = 10_000;
/**
 * What each user may store even on a full disk, of the notes that are needed to erase messages. It is enough for a chat
 * of 20,000 messages and 5,000 files, here and at the other user's homeserver.
 */
const ALWAYS_NEEDFUL = 8 * 1024 * 1024;
/** The bytes that a database row takes besides its text. */
export const ROW_BYTES = 100;

/** How many database rows a note takes: each item of a list gets one of its own. */
const rowsIn = (value: unknown): number =>
  [value, ...Object.values(fieldsOf(value))].reduce<number>((rows, part) => rows + listOf(part).length, 1);

/** The user for whom stored bytes count, here or on another homeserver. */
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
  /** Measures the disk that holds the database. */
  readonly disk: () => Room;
  /**
   * The network in which a user's account was made, if that was a short time ago. New accounts of one network share a
   * part of the disk, or somebody could fill it with many accounts.
   */
  readonly cameFrom?: (userId: string) => string | null;
}

export function createIntake({ now, disk, cameFrom = () => null }: IntakeOptions) {
  /**
   * Counts the bytes that each user has stored today. Every user may store `always` bytes, however full the disk is.
   * New accounts of one network share them, and so do all users of another homeserver.
   */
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
      // Another homeserver can invent any number of users. When there are too many, small counts are forgotten to save
      // memory.
      if (peers.names > MAX_PAYERS) peers.fade(1, (peers.weight / MAX_PAYERS) * 8);
    }

    return {
      /** The room that other homeservers may still take: their part of what was free when the day began. */
      roomForPeers(free: number): Room {
        const total = (peers.weight + free) * FOR_PEERS;
        return { free: total - peers.weight, total };
      },
      hasRoom(payer: Payer, bytes: number, room: Room): boolean {
        keepToDay();
        const [owner, tree] = [ownerOf(payer), payer.isPeer ? peers : users];
        return bytes <= always - tree.weightOf(owner.slice(0, 1)) || tree.hasRoom(owner, bytes, room);
      },
      /** Counts stored bytes. The number is negative when an upload has ended without a file. */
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
      /** Throws when the user has used up his share of the disk. The same request may succeed later. */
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
        // The disk is measured only every ten seconds. What is stored in between is subtracted here.
        measured.free -= bytes;
        book.add(payer, bytes);
      },
      /** Counts a value that is about to be stored. Throws when there is no room for it. */
      take(payer: Payer, value: unknown): void {
        records.assertRoom(payer);
        records.add(payer, (JSON.stringify(value)?.length ?? 0) + weigh(value));
      },
    };
    return records;
  }
  return {
    /** For media files. The administrator's limit is the room that they share. */
    files: createBook(),
    /** For messages and everything else that the database keeps. */
    records: createRecords(),
    /**
     * For notes of erased messages and for the keys of rooms. They count apart from messages. So a user who has stored
     * too much can still erase chats, and his groups stay readable.
     */
    needful: createRecords(ALWAYS_NEEDFUL, (notes) => ROW_BYTES * rowsIn(notes)),
  };
}

export type Intake = ReturnType<typeof createIntake>;
