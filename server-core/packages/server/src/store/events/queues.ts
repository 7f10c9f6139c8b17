/**
 * Events that wait for a user's devices, such as edits, deletions and receipts. Each device has a position of its own
 * in each kind.
 */
import { DAY_MS } from '@tarvesk/basics';
import type { Row } from '@tarvesk/platform';
import {
  type AccountWarning,
  type Fields,
  fieldsOf,
  LONGEST_OFF_MS,
  QUEUE_KINDS,
  type QueueKind,
} from '@tarvesk/wire';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { sweep } from '../database/sweep.ts';
import { member } from '../messages/envelope-fields.ts';
import { heardBy, moveCursor, noteHeard, readCursor } from './cursor-row.ts';

interface QueueRule {
  /** How many records are kept for a user, the newest ones. */
  readonly cap: number;
  /** Records are kept for `LONGEST_OFF_MS`: nothing else tells a device that was off for months what has changed. */
  readonly isKeptLong?: true;
  /** A new record replaces the waiting one with the same key. With null it replaces none. */
  readonly key?: (record: Fields) => string | null;
}

const loginKey = (provider: unknown, reqId: unknown): string => `${provider}|${reqId}`;

const RULES: Record<QueueKind, QueueRule> = {
  receipt: { cap: 1000, isKeptLong: true },
  /** The queue has room for a month of busy chats. Each edit takes a record for every device. */
  deletion: { cap: 20_000, isKeptLong: true },
  convpurge: { cap: 1000, isKeptLong: true },
  edit: {
    cap: 20_000,
    key({ msgId, roomId, envelope }) {
      const { toDevice, from } = fieldsOf(envelope);
      // Senders choose the ids, so the chat and the sender belong to the key.
      return [msgId, toDevice, roomId, from].map((part) => part ?? '').join('|');
    },
  },
  invite: {
    cap: 500,
    isKeptLong: true,
    key: ({ id }) => (id == null ? null : String(id)),
  },
  keyReq: { cap: 500, key: ({ roomId, from }) => `${roomId}|${from}` },
  dlv: { cap: 500, isKeptLong: true },
  legacy: { cap: 300 },
  login: {
    cap: 100,
    key: ({ provider, reqId }) => (reqId ? loginKey(provider, reqId) : null),
  },
  /** Large enough that a hundred logins don't push out the warning that the account will be deleted. */
  account: { cap: 200, isKeptLong: true },
};

const KEPT_LONG = QUEUE_KINDS.filter((kind) => RULES[kind].isKeptLong).map((kind) => `'${kind}'`);
const IS_STORED = `EXISTS (SELECT 1 FROM history INDEXED BY idx_hist_msg
  WHERE history.msgId = ${member('queues.rec', 'msgId')} AND history.userId = queues.userId)`;

/** The record as pushed, with its place in the queue. */
export type QueuedRecord = Fields & { _qid: number };

interface OwedDeletion {
  readonly roomId: string;
  readonly msgId: string;
  readonly gone?: true;
  readonly users: readonly string[];
}

interface DrainOptions {
  /** Whether records count as received once they are read. Devices that confirm by themselves read without this. */
  advance?: boolean | ((kind: QueueKind) => boolean);
  /** How many records to read of each queue; 0 for all. */
  limit?: number;
  maxBytes?: number;
  /** The hash of the reader's login token. */
  login?: string;
}

/**
 * Old records of a full queue are deleted only after each hundredth new event, since that reads all numbers of the
 * queue. Until then it may be a little longer.
 */
const LOOK_EVERY = 100;

const recordSize = (row: Row): number => String(row.rec).length;
const toRecord = (row: Row): QueuedRecord => ({ ...readJson<Fields>(row.rec, {}), _qid: num(row.id) });

export function queueOps(core: StoreCore) {
  /** Selects what waits for a login. Expired sign-in requests are left out: no device would ever confirm them. */
  const waiting = (kind: QueueKind, userId: string, login: string, after: number): Sql =>
    sql`FROM queues WHERE kind = ${kind} AND userId = ${userId} AND id > ${after} AND dedup IS NOT ${login}
      AND (kind <> 'login' OR coalesce(${raw(member('rec', 'expiresAt'))} > ${core.now()}, TRUE))`;

  const keepNewest = (kind: string, userId: string, cap: number): void => {
    core._run`DELETE FROM queues WHERE kind = ${kind} AND userId = ${userId} AND id <= (
      SELECT id FROM queues WHERE kind = ${kind} AND userId = ${userId} ORDER BY id DESC LIMIT 1 OFFSET ${cap} + 0)`;
  };

  const forget = (kind: QueueKind, userId: string, key: string): void =>
    void core._run`DELETE FROM queues WHERE kind = ${kind} AND userId = ${userId} AND dedup = ${key}`;

  function insert(kind: QueueKind, userId: string, record: object, dedup: string | null): number {
    const { cap } = RULES[kind];
    return core._tx(() => {
      if (dedup !== null) forget(kind, userId, dedup);
      const id = core._insert`INSERT INTO queues (kind, userId, dedup, rec, at)
        VALUES (${kind}, ${userId}, ${dedup}, ${JSON.stringify(record)}, ${core.now()})`;
      if (id % LOOK_EVERY === 0) keepNewest(kind, userId, cap);
      return id;
    });
  }

  /** A new device gets the events of the last day only: it has no older messages to edit or delete. */
  function firstContact(kind: QueueKind, userId: string, deviceId: string | null): number {
    const last = core._number`SELECT id FROM queues WHERE kind = ${kind} AND userId = ${userId}
      AND at < ${core.now() - DAY_MS} ORDER BY id DESC LIMIT 1`;
    return moveCursor(core, userId, deviceId, `q:${kind}`, last);
  }

  function drain(
    kind: QueueKind,
    userId: string,
    deviceId: string | null,
    options: DrainOptions,
  ): QueuedRecord[] {
    const { advance = true, limit = 0, maxBytes = Infinity, login = '' } = options;
    const isByLogin = kind === 'account' && login !== '';
    const from = isByLogin
      ? heardBy(core, login)
      : (readCursor(core, userId, deviceId, `q:${kind}`) ?? firstContact(kind, userId, deviceId));
    const rows = sql`SELECT id, rec ${waiting(kind, userId, login, from)} ORDER BY id LIMIT ${limit || -1} + 0`;
    const records = readWithin(core, rows, maxBytes, recordSize, toRecord);
    const last = records.at(-1);
    const isReceived = typeof advance === 'function' ? advance(kind) : advance;
    if (!isReceived || !last) return records;
    if (isByLogin) noteHeard(core, login, last._qid);
    else moveCursor(core, userId, deviceId, `q:${kind}`, last._qid);
    return records;
  }

  /** The kinds of events of which the device has read all. Kinds that it has never read are left out. */
  function drainedKinds(userId: string, deviceId: string | null): Set<unknown> {
    const rows = core._all`SELECT substr(kind, 3) AS kind FROM cursors
      WHERE userId = ${userId} AND deviceId = ${String(deviceId ?? '')} AND kind >= 'q:' AND kind < 'q;'
      AND NOT EXISTS (
        SELECT 1 FROM queues WHERE kind = substr(cursors.kind, 3) AND userId = cursors.userId AND id > cursors.pos)`;
    return new Set(rows.map((row) => row.kind));
  }

  /**
   * Reads several kinds at once. For a device with nothing new that takes one query, and two more for the warnings of
   * its login.
   */
  const drainQueues = <Kind extends QueueKind = QueueKind>(
    userId: string,
    deviceId: string | null = null,
    options: DrainOptions = {},
    kinds: readonly Kind[] = QUEUE_KINDS as Kind[],
  ): Record<Kind, QueuedRecord[]> =>
    core._tx(() => {
      const drained = drainedKinds(userId, deviceId);
      const records = {} as Record<Kind, QueuedRecord[]>;
      for (const kind of kinds) {
        records[kind] = drained.has(kind) ? [] : drain(kind, userId, deviceId, options);
      }
      return records;
    });

  const push =
    (kind: QueueKind) =>
    (userId: string, record: object): number =>
      insert(kind, userId, record, RULES[kind].key?.(record as Fields) ?? null);

  return {
    drainQueues,
    /** The kinds of which more records wait than were read. A device gets the rest before it confirms newer ones. */
    cutQueues: <Kind extends QueueKind>(
      userId: string,
      drained: Readonly<Partial<Record<Kind, readonly QueuedRecord[]>>>,
      login = '',
    ): Kind[] =>
      (Object.keys(drained) as Kind[]).filter((kind) => {
        const last = drained[kind]?.at(-1);
        return last !== undefined && core._has`SELECT 1 ${waiting(kind, userId, login, last._qid)} LIMIT 1`;
      }),
    pushReceipt: push('receipt'),
    pushDeletion: push('deletion'),
    /** Notes a deletion that has yet to be told to its users, who may be thousands. The record belongs to no user. */
    oweDeletion: (deletion: OwedDeletion): number => push('deletion')('', deletion),
    owedDeletions: (): (OwedDeletion & { id: number })[] =>
      core._all`SELECT id, rec FROM queues WHERE kind = 'deletion' AND userId = ''`.map(({ id, rec }) => ({
        ...readJson<OwedDeletion>(rec, { roomId: '', msgId: '', users: [] }),
        id: num(id),
      })),
    settleDeletion: (id: number): void => void core._run`DELETE FROM queues WHERE id = ${id}`,
    pushConvPurge: push('convpurge'),
    pushDlv: push('dlv'),
    pushInvite: push('invite'),
    /** Forgets the invitation of a user who has left the room. */
    forgetInvite: (userId: string, roomId: string): void => forget('invite', userId, roomId),
    pushKeyReq: push('keyReq'),
    pushEdit: push('edit'),
    pushLegacyEv: push('legacy'),
    pushLoginEv: push('login'),
    /**
     * Warns all logins of the account. `about` is the token hash of the login that the warning concerns: that login
     * isn't told, and a later warning about it replaces the waiting one.
     */
    pushWarning: (
      userId: string,
      warning: AccountWarning & { at: number },
      about: string | null = null,
    ): number => insert('account', userId, warning, about),
    /** Forgets a sign-in request that the user has answered. */
    forgetLogin: (userId: string, provider: string, reqId: string): void =>
      forget('login', userId, loginKey(provider, reqId)),

    /** Edits are kept for half a year while their message is stored, and otherwise for two weeks. */
    pruneQueues(): Generator<number> {
      const now = core.now();
      const isOld = `at < CASE WHEN kind IN (${KEPT_LONG}) OR (kind = 'edit' AND ${IS_STORED}) THEN ? ELSE ? END`;
      return sweep(core, 'queues', isOld, now - LONGEST_OFF_MS, now - 14 * DAY_MS);
    },
  };
}
