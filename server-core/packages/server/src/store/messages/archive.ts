/** The archive of an account: sealed copies of its messages, which every device of the account can read. */
import type { Row } from '@tarvesk/platform';
import { reading } from '../database/columns.ts';
import { num, type StoreCore, safePosition, text } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { sql } from '../database/sql.ts';

const COPY = {
  msgId: String,
  at: num,
  ver: num,
  /** The number of the copy's last change, from the counter that the whole homeserver shares. */
  useq: num,
};
const toCopy = reading(COPY);
const toChange = reading({
  chat: String,
  del: (mark) => mark === 1,
  ...COPY,
  /** The message, sealed with the account's key. Empty once it was deleted. */
  blob: text,
});
type ArchiveChange = ReturnType<typeof toChange>;
type ArchiveCopy = Omit<ArchiveChange, 'chat' | 'del'>;

const toSize = reading({ bytes: num, useq: num });
type Size = ReturnType<typeof toSize>;
const ROWS_A_STEP = 2000;

export type NewArchiveCopy = Pick<ArchiveChange, 'chat' | 'msgId' | 'at' | 'ver' | 'blob'>;

export function archiveOps(core: StoreCore) {
  /** Writes a row with the next number. The number is used up only when the row was written. */
  function numbered(write: (useq: number) => number): boolean {
    const written = write(core.seq + 1) > 0;
    if (written) core.nextSeq();
    return written;
  }

  /** Messages of one moment may have gigabytes together, so each copy is read only when it is sent. */
  const toLazyCopy = (userId: string, chat: string, row: Row): ArchiveCopy => ({
    ...toCopy(row),
    get blob() {
      const stored = core._get`SELECT blob FROM archive WHERE userId = ${userId} AND chat = ${chat}
        AND msgId = ${String(row.msgId)}`;
      return text(stored?.blob);
    },
  });

  return {
    /** Stores copies. A deleted message isn't stored again, and an older version never replaces a newer one. */
    archivePut(userId: string, items: readonly NewArchiveCopy[]): { n: number; bytes: number } {
      return core._tx(() => {
        let n = 0;
        let bytes = 0;
        for (const { chat, msgId, at, ver, blob } of items) {
          const isNew = numbered(
            (useq) => core._run`INSERT INTO archive (userId, chat, msgId, at, ver, blob, useq, del)
              VALUES (${userId}, ${chat}, ${msgId}, ${safePosition(at)}, ${safePosition(ver) || 1}, ${blob}, ${useq}, 0)
              ON CONFLICT (userId, chat, msgId) DO UPDATE
                SET at = excluded.at, ver = excluded.ver, blob = excluded.blob, useq = excluded.useq
                WHERE del = 0 AND ver < excluded.ver`,
          );
          if (!isNew) continue;
          n++;
          bytes += blob.length;
        }
        if (n) core.keepSeq();
        return { n, bytes };
      });
    },

    /**
     * Gives the ids of all messages that the chat has now, a few at a time, since there may be millions. Deleted ones
     * are among them.
     */
    *archivedIds(userId: string, chat: string, most: number): Generator<string[]> {
      const newest = core._number`SELECT max(rowid) FROM archive`;
      for (let last: Row | undefined = { msgId: '' }; last; ) {
        const rows: Row[] = core._all`SELECT msgId, rowid AS place FROM archive
          WHERE userId = ${userId} AND chat = ${chat} AND msgId > ${text(last.msgId)} ORDER BY msgId LIMIT ${most}`;
        yield rows.filter(({ place }) => num(place) <= newest).map(({ msgId }) => text(msgId));
        last = rows.at(-1);
      }
    },

    /** Marks messages as deleted. Each mark has a number of its own, so that the account's other devices hear of it. */
    archiveForget(userId: string, chat: string, msgIds: readonly string[]): number {
      const now = core.now();
      const forget = (id: string) =>
        numbered(
          (useq) => core._run`INSERT INTO archive (userId, chat, msgId, at, ver, blob, useq, del)
            VALUES (${userId}, ${chat}, ${id}, ${now}, ${now}, '', ${useq}, 1)
            ON CONFLICT (userId, chat, msgId) DO UPDATE SET blob = '', useq = excluded.useq, del = 1 WHERE del = 0`,
        );
      return core._tx(() => {
        const n = msgIds.filter(forget).length;
        if (n) core.keepSeq();
        return n;
      });
    },

    /**
     * The archive's changes after a number. A page ends early at `maxBytes`. There is more while `archiveHead` is
     * higher than the last number on the page.
     */
    archiveChanges(userId: string, after = 0, limit = 500, maxBytes = Infinity): ArchiveChange[] {
      return readWithin(
        core,
        sql`SELECT ${toChange.names} FROM archive WHERE userId = ${userId}
          AND useq > ${safePosition(after)} ORDER BY useq LIMIT ${limit} + 0`,
        maxBytes,
        ({ blob }) => text(blob).length,
        toChange,
      );
    },

    /**
     * A page of a chat, newest messages first. Clients ask for the next page by the time of the last message. So all
     * messages of that moment are on one page, however many.
     */
    archivePage(
      userId: string,
      chat: string,
      before = 0,
      limit = 100,
    ): { items: Iterable<ArchiveCopy>; more: boolean } {
      // Without this index SQLite would read the whole chat to find the messages of one moment.
      const live = sql`SELECT ${toCopy.names} FROM archive INDEXED BY idx_arch_c
        WHERE userId = ${userId} AND chat = ${chat} AND del = 0`;
      const first = core._all`${live} AND at <= ${(safePosition(before) || Number.POSITIVE_INFINITY) - 1}
        ORDER BY at DESC, msgId DESC LIMIT ${limit} + 0`;
      const more = first.length === limit;
      /** Adds all messages of the page's last moment, in steps: imported ones may all have the same time. */
      function* items(): Generator<ArchiveCopy> {
        for (let rows = first; rows.length > 0; ) {
          yield* rows.map((row) => toLazyCopy(userId, chat, row));
          const last = more && rows.at(-1);
          if (!last) return;
          rows = core._all`${live} AND at = ${num(last.at)} AND msgId < ${text(last.msgId)}
            ORDER BY msgId DESC LIMIT ${ROWS_A_STEP}`;
        }
      }
      return { items: items(), more };
    },

    /**
     * The sizes of all live copies, read from an index a few thousand at a time. Sealed copies are ASCII text, so bytes
     * and characters are the same.
     */
    *archiveSizes(userId: string): Generator<Size[]> {
      const live = sql`SELECT octet_length(blob) AS bytes, useq FROM archive WHERE userId = ${userId} AND del = 0`;
      for (let last: Size | undefined = { bytes: 0, useq: 0 }; last; ) {
        const rows: Size[] = core._all`SELECT * FROM (${live}
            AND octet_length(blob) = ${last.bytes} AND useq > ${last.useq} ORDER BY useq LIMIT ${ROWS_A_STEP})
          UNION ALL SELECT * FROM (${live} AND octet_length(blob) > ${last.bytes}
            ORDER BY octet_length(blob), useq LIMIT ${ROWS_A_STEP}) LIMIT ${ROWS_A_STEP}`.map(toSize);
        yield rows;
        last = rows.at(-1);
      }
    },

    archiveHead: (userId: string): number =>
      core._number`SELECT max(useq) FROM archive WHERE userId = ${userId}`,
  };
}
