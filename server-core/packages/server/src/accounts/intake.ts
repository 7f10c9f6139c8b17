/** How much each user and each homeserver brings in a day, so that nobody takes the room that the others need. */
import { statfsSync } from 'node:fs';
import { AppError, BoundedMap, DAY_MS } from '@tarvesk/basics';

const MAX_PAYERS = 100_000;
/** Of what is free when somebody begins, for him alone. */
const SHARE = 1 / 4;
/** Of the whole. While so much is free, nobody's share counts: a server may well have one user. */
const PLENTY = 1 / 8;
const MEASURE_MS = 10_000;
/** Of what is needful, also on a disk without room: the ids of fifty thousand erased messages, or two thousand keys. */
const ALWAYS_NEEDFUL = 1024 * 1024;

export interface Room {
  readonly free: number;
  readonly total: number;
}

/** `disk` looks at the one where the database is. */
export function createIntake({ now, disk }: { now: () => number; disk: () => Room }) {
  const byDay = <V>() => new BoundedMap<string, V>({ max: MAX_PAYERS, ttlMs: DAY_MS, now });
  const newcomers = byDay<string>();

  /** Everybody may bring `always`, whatever is free. */
  function createBook(always = 0) {
    const brought = byDay<{ bytes: number }>();
    const held = (payer: string) => brought.get(newcomers.get(payer) ?? payer);
    return {
      hasRoom(payer: string, bytes: number, { free, total }: Room): boolean {
        if (free - bytes >= total * PLENTY) return true;
        const before = held(payer)?.bytes ?? 0;
        return before + bytes <= Math.max(always, (before + free) * SHARE);
      },
      /** Less than nothing for what has not become a file. */
      add(payer: string, bytes: number): void {
        const known = held(payer);
        // The day begins with the first of them.
        if (known) known.bytes = Math.max(0, known.bytes + bytes);
        else if (bytes > 0) brought.set(newcomers.get(payer) ?? payer, { bytes });
      },
    };
  }

  /** Media files, whose room is the limit on the storage. */
  const files = createBook();
  let measured = { free: 0, total: 0, at: Number.NEGATIVE_INFINITY };

  function createRecords(always?: number) {
    const book = createBook(always);
    const records = {
      /**
       * Throws when the payer has had his share; the same request may succeed later. For a homeserver the share always
       * counts: what is honestly written in a day is far less.
       */
      assertRoom(payer: string, isPeer = false): void {
        if (Math.abs(now() - measured.at) > MEASURE_MS) measured = { ...disk(), at: now() };
        const { free, total } = measured;
        if (book.hasRoom(payer, 0, { free, total: isPeer ? Number.POSITIVE_INFINITY : total })) return;
        throw new AppError('На сервере мало места, а от вас сегодня пришло очень много. Попробуйте завтра', {
          status: 503,
        });
      },
      add(payer: string, bytes: number): void {
        // However fast it comes, until the next look at the disk.
        measured.free -= bytes;
        book.add(payer, bytes);
      },
      /** Both, for a value that is about to be stored. */
      take(payer: string, value: unknown, isPeer = false): void {
        records.assertRoom(payer, isPeer);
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
    /** New accounts of one network share one share: else it would grow with each of them. */
    joins: (userId: string, network: string): void => void newcomers.set(userId, network),
  };
}

export type Intake = ReturnType<typeof createIntake>;

export function diskOf(folder: string): Room {
  const { bavail, blocks, bsize } = statfsSync(folder);
  return { free: bavail * bsize, total: blocks * bsize };
}
