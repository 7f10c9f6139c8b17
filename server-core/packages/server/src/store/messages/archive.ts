/** The account's sealed copies of its messages, which every device of the account can rebuild and follow. */
import type { Row } from '@tarvesk/platform';
import { reading } from '../database/columns.ts';
import { num, type StoreCore, safePosition, text } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { sql } from '../database/sql.ts';

const COPY = {
  msgId: String,
  at: num,
  ver: num,
  /** Position of the last write, in the order that the whole server shares. */
  useq: num,
};
const toCopy = reading(COPY);
const toChange = reading({
  chat: String,
  del: (mark) => mark === 1,
  ...COPY,
  /** Sealed with the account's key; empty once the message was forgotten. */
  blob: text,
});
type ArchiveChange = ReturnType<typeof toChange>;
type ArchiveCopy = Omit<ArchiveChange, 'chat' | 'del'>;

const toSize = reading({ bytes: num, useq: num });
type Size = ReturnType<typeof toSize>;
const ROWS_A_STEP = 2000;

export type NewArchiveCopy = Pick<ArchiveChange, 'chat' | 'msgId' | 'at' | 'ver' | 'blob'>;

export function archiveOps(core: StoreCore) {
  /** Runs a write under the next number and takes that number only when a row was written. */
  function numbered(write: (useq: number) => number): boolean {
    const written = write(core.seq + 1) > 0;
    if (written) core.nextSeq();
    return written;
  }

  /** All messages of one moment can be gigabytes, so each blob is read only when somebody looks at it. */
  const toLazyCopy = (userId: string, chat: string, row: Row): ArchiveCopy => ({
    ...toCopy(row),
    get blob() {
      const stored = core._get`SELECT blob FROM archive WHERE userId = ${userId} AND chat = ${chat}
        AND msgId = ${String(row.msgId)}`;
      return text(stored?.blob);
    },
  });

  return {
    /** Forgotten messages never come back, and an older version never replaces a newer one. */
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

    /** Of all that the chat has by now, also of what was forgotten: it may be millions. */
    *archivedIds(userId: string, chat: string, most: number): Generator<string[]> {
      const newest = core._number`SELECT max(rowid) FROM archive`;
      for (let last: Row | undefined = { msgId: '' }; last; ) {
        const rows: Row[] = core._all`SELECT msgId, rowid AS place FROM archive
          WHERE userId = ${userId} AND chat = ${chat} AND msgId > ${text(last.msgId)} ORDER BY msgId LIMIT ${most}`;
        yield rows.filter(({ place }) => num(place) <= newest).map(({ msgId }) => text(msgId));
        last = rows.at(-1);
      }
    },

    /** Every message forgotten is a change that other devices see. */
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

    /** `maxBytes` ends a page early; more remains while `archiveHead` lies beyond the last change given. */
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
     * Newest first. The next page is asked by the last time given, so messages of one moment never lie on two pages,
     * even when that makes a page longer.
     */
    archivePage(
      userId: string,
      chat: string,
      before = 0,
      limit = 100,
    ): { items: Iterable<ArchiveCopy>; more: boolean } {
      // By its message ids alone the planner would walk the whole chat for the rest of a moment.
      const live = sql`SELECT ${toCopy.names} FROM archive INDEXED BY idx_arch_c
        WHERE userId = ${userId} AND chat = ${chat} AND del = 0`;
      const first = core._all`${live} AND at <= ${(safePosition(before) || Number.POSITIVE_INFINITY) - 1}
        ORDER BY at DESC, msgId DESC LIMIT ${limit} + 0`;
      const more = first.length === limit;
      /** Millions may have the same time. */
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
     * What was not forgotten, some at a time and in the order of the index that tells all of it. Blobs are ASCII, so their stored
     * length is their length in characters.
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
