/** How much each user and each homeserver brings in a day, so that nobody takes the room that the others need. */
import { statfsSync } from 'node:fs';
import { AppError, BoundedMap } from '@tarvesk/basics';

const DAY_MS = 24 * 3_600_000;
const MAX_PAYERS = 100_000;
/** Of what is free when somebody begins, for him alone. */
const SHARE = 1 / 4;
const MEASURE_MS = 10_000;

interface Room {
  readonly free: number;
  /** While more than this is free, nobody's share counts: a server may well have one user. */
  readonly plenty: number;
}

export interface Intake {
  /** Media files, whose room is the limit on the storage. */
  readonly files: {
    hasRoom(payer: string, bytes: number, room: Room): boolean;
    /** Less than nothing for what has not become a file. */
    add(payer: string, bytes: number): void;
  };
  /** Messages and whatever else the database keeps. */
  readonly records: {
    /** Throws when the payer has had his share. The same request may succeed later. */
    assertRoom(payer: string): void;
    add(payer: string, bytes: number): void;
    /** Both, for a value that is about to be stored. */
    take(payer: string, value: unknown): void;
  };
  /** New accounts of one network share one share: else it would grow with each of them. */
  joins(userId: string, network: string): void;
}

/** `freeDisk` gives the bytes free where the database is. */
export function createIntake({ now, freeDisk }: { now: () => number; freeDisk: () => number }): Intake {
  const byDay = <V>() => new BoundedMap<string, V>({ max: MAX_PAYERS, ttlMs: DAY_MS, now });
  const newcomers = byDay<string>();

  function createBook() {
    const brought = byDay<{ bytes: number }>();
    const held = (payer: string) => brought.get(newcomers.get(payer) ?? payer);
    return {
      hasRoom(payer: string, bytes: number, { free, plenty }: Room): boolean {
        if (free - bytes >= plenty) return true;
        const before = held(payer)?.bytes ?? 0;
        return before + bytes <= (before + free) * SHARE;
      },
      add(payer: string, bytes: number): void {
        const known = held(payer);
        // The day begins with the first of them.
        if (known) known.bytes = Math.max(0, known.bytes + bytes);
        else if (bytes > 0) brought.set(newcomers.get(payer) ?? payer, { bytes });
      },
    };
  }

  const files = createBook();
  const book = createBook();
  let disk = { free: 0, at: Number.NEGATIVE_INFINITY };

  /** What has come since the last look at the disk is taken off, however fast it comes. */
  function freeNow(): number {
    if (Math.abs(now() - disk.at) > MEASURE_MS) disk = { free: freeDisk(), at: now() };
    return disk.free;
  }

  const records: Intake['records'] = {
    assertRoom(payer) {
      if (book.hasRoom(payer, 0, { free: freeNow(), plenty: Number.POSITIVE_INFINITY })) return;
      throw new AppError('На сервере мало места, а от вас сегодня пришло очень много. Попробуйте завтра', {
        status: 503,
      });
    },
    add(payer, bytes) {
      disk.free -= bytes;
      book.add(payer, bytes);
    },
    take(payer, value) {
      records.assertRoom(payer);
      records.add(payer, JSON.stringify(value)?.length ?? 0);
    },
  };
  return { files, records, joins: (userId, network) => void newcomers.set(userId, network) };
}

export function freeDiskAt(folder: string): () => number {
  return () => {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  };
}
