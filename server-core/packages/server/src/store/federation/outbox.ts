/** Requests to other homeservers that wait to be sent again. */
import type { Row } from '@tarvesk/platform';
import { FEDERATION, fieldsOf, isRoomId, nonEmpty } from '@tarvesk/wire';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { PAGE_BYTES, readWithin } from '../database/limits.ts';
import { LASTS, LINE } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';

interface Waiting {
  readonly id: string;
  readonly domain: string;
  /** When the request was first queued. Its age counts from then, however often it was tried. */
  readonly at: number;
  readonly attempts: number;
}

export interface PostItem extends Waiting {
  readonly kind?: undefined;
  readonly path: string;
  readonly body: Record<string, unknown>;
  /** Whether the sender was told that the other homeserver is silent. */
  readonly staleSent?: boolean;
}

export interface MediaItem extends Waiting {
  readonly kind: 'media';
  readonly mediaId: string;
}

export type OutboxItem = PostItem | MediaItem;

/** A request with its place in the queue. */
export type QueuedPost = PostItem & { readonly place: number };

/** A request that changes a setting of a direct chat. */
export type ChatSetting = Pick<PostItem, 'domain' | 'path' | 'body'>;

/** A user with requests that wait for a homeserver. `user` is empty for the news of a room. */
export interface WaitingUser {
  readonly domain: string;
  readonly user: string;
}

const SEND = `${FEDERATION}send`;
const RECEIPT = `${FEDERATION}receipt`;
const ITEM = 'place, id, domain, path, at, attempts, staleSent, body';

/** The user whose requests stand in a line; empty for the line of a room. */
export const userIn = (line: string): string => (isRoomId(line) ? '' : line);

/** The user who has caused a request. Receipts don't count: strangers cause them by writing to the user. */
export const causerOf = ({ path, body }: ChatSetting): string | null =>
  path === RECEIPT ? null : nonEmpty(body.from);

function payerOf(item: ChatSetting | MediaItem): string {
  if (!('body' in item)) return `>${item.domain}`;
  const { from, ev } = item.body;
  const line = nonEmpty(from) ?? nonEmpty(fieldsOf(ev).roomId) ?? '';
  return causerOf(item) ?? `${line}>${item.domain}${item.path}`;
}

/** The line of a request. Requests of one line are sent in their order: those of one user, and the news of one room. */
export const lineOf = (item: ChatSetting): string => payerOf(item).split('>', 1)[0] ?? '';

function toItem(row: Row): QueuedPost | (MediaItem & { place: number }) {
  const waiting = {
    place: num(row.place),
    id: String(row.id),
    domain: String(row.domain),
    at: num(row.at),
    attempts: num(row.attempts),
  };
  const body = readJson<Record<string, unknown>>(row.body, {});
  if (row.path === null) return { ...waiting, kind: 'media', mediaId: String(body.mediaId) };
  return { ...waiting, path: String(row.path), body, ...(row.staleSent === 1 && { staleSent: true }) };
}

/** Removes expired requests, and gives as many as fit into memory: each may have megabytes. */
export function takeExpired<Item>(
  core: StoreCore,
  table: 'outbox' | 'placed',
  { cutoffMs, limit, lasts }: { cutoffMs: number; limit: number; lasts: boolean },
  read: (row: Row) => Item,
): Item[] {
  return core._tx(() => {
    const places: number[] = [];
    const expired = sql`SELECT * FROM ${raw(table)} WHERE (${raw(LASTS)}) = ${Number(lasts)} AND at < ${cutoffMs}
      ORDER BY at LIMIT ${limit} + 0`;
    const items = readWithin(
      core,
      expired,
      PAGE_BYTES,
      ({ body }) => String(body).length,
      (row) => {
        places.push(num(row.place));
        return read(row);
      },
    );
    core._run`DELETE FROM ${raw(table)} WHERE place IN (SELECT value FROM json_each(${JSON.stringify(places)}))`;
    return items;
  });
}

function toPost(row: Row | undefined): QueuedPost | null {
  const item = row && toItem(row);
  return item && item.kind !== 'media' ? item : null;
}

/** How many copies of files wait to be sent ahead, for all homeservers together. */
const MAX_COPIES = 5000;

const copyBody = (mediaId: string): string => JSON.stringify({ mediaId });

/** Queues a request. One that is queued already stays as it is. */
export function insertOutboxItem(core: StoreCore, item: OutboxItem): void {
  const isMedia = item.kind === 'media';
  const body = isMedia ? copyBody(item.mediaId) : JSON.stringify(item.body);
  // Only senders of messages are told that the other homeserver is silent.
  const staleSent = isMedia || item.path !== SEND ? null : Number(item.staleSent === true);
  core._run`INSERT OR IGNORE INTO outbox (id, domain, path, payer, at, attempts, staleSent, body)
    VALUES (${item.id}, ${item.domain}, ${isMedia ? null : item.path}, ${payerOf(item)},
    ${item.at}, ${item.attempts}, ${staleSent}, ${body})`;
}

/**
 * Removes the requests of a user whose account ends. Those that wait longer than others stay, such as deletions. The
 * range from ">" to "?" holds every payer that begins with the user id and ">".
 */
export function removeOutboxOf(core: StoreCore, userId: string): void {
  for (const table of ['outbox', 'placed']) {
    core._run`DELETE FROM ${raw(table)} WHERE (payer = ${userId} OR (payer >= ${`${userId}>`}
      AND payer < ${`${userId}?`})) AND NOT (${raw(LASTS)})`;
  }
}

export const outboxOps = (core: StoreCore) => ({
  enqueueOutbox: (item: OutboxItem): void => insertOutboxItem(core, item),

  /**
   * The newest copies of files that wait, oldest first. Older ones are not sent ahead: a homeserver fetches the file
   * when somebody opens it.
   */
  outboxCopies: (): MediaItem[] =>
    core._all`SELECT ${raw(ITEM)} FROM outbox WHERE place IN (
      SELECT place FROM outbox INDEXED BY idx_ob_copy WHERE path IS NULL ORDER BY place DESC LIMIT ${MAX_COPIES}
    ) ORDER BY place`
      .map(toItem)
      .filter((item) => item.kind === 'media'),

  hasOutboxCopy: (domain: string, mediaId: string): boolean =>
    core._has`SELECT 1 FROM outbox WHERE path IS NULL AND domain = ${domain} AND body = ${copyBody(mediaId)}`,

  hasOutbox: (id: string): boolean => core._has`SELECT 1 FROM outbox WHERE id = ${id}`,

  /** The place of the newest request; 0 when there is none. */
  outboxEnd: (): number => core._number`SELECT max(place) FROM outbox`,

  /**
   * The first request for a homeserver between the places `after` and `end`. With `line` only requests of that line
   * count.
   */
  nextOutbox(domain: string, after: number, end: number, line?: string): QueuedPost | null {
    const inLine = line === undefined ? raw('TRUE') : sql`(${raw(LINE)}) = ${line}`;
    const row = core._get`SELECT ${raw(ITEM)} FROM outbox WHERE domain = ${domain} AND ${inLine}
      AND place > ${after} AND place <= ${end} AND path IS NOT NULL ORDER BY place LIMIT 1`;
    return toPost(row);
  },

  /** The id of the last request in a line; null when none waits here. */
  lastOutbox: (domain: string, line: string): string | null =>
    core._texts`SELECT id FROM outbox WHERE domain = ${domain} AND (${raw(LINE)}) = ${line}
      AND path IS NOT NULL ORDER BY place DESC LIMIT 1`[0] ?? null,

  /**
   * The users with waiting requests, and the homeservers for which these are. Requests on dead-drop nodes count as
   * well.
   */
  waitingUsers: (): WaitingUser[] =>
    core._all`SELECT domain, (${raw(LINE)}) AS user FROM outbox WHERE path IS NOT NULL
      UNION SELECT domain, (${raw(LINE)}) FROM placed`.map(({ domain, user }) => ({
      domain: String(domain),
      user: userIn(String(user)),
    })),

  /** The lines with waiting requests for one homeserver. */
  outboxLines: (domain: string): string[] =>
    core._texts`SELECT (${raw(LINE)}) FROM outbox WHERE domain = ${domain} AND path IS NOT NULL
      UNION SELECT (${raw(LINE)}) FROM placed WHERE domain = ${domain}`,

  isLineWaiting: (domain: string, line: string): boolean =>
    core._has`SELECT 1 FROM outbox WHERE domain = ${domain} AND (${raw(LINE)}) = ${line} AND path IS NOT NULL` ||
    core._has`SELECT 1 FROM placed WHERE domain = ${domain} AND (${raw(LINE)}) = ${line}`,

  /** When the oldest request for a homeserver was queued; 0 when none waits. Copies of files don't count. */
  oldestOutbox: (domain: string): number =>
    core._number`SELECT at FROM outbox WHERE domain = ${domain} AND path IS NOT NULL ORDER BY place LIMIT 1`,

  /** When the newest request for a homeserver was queued, here or on dead-drop nodes; 0 when none waits. */
  newestWaiting: (domain: string): number =>
    Math.max(
      core._number`SELECT at FROM outbox WHERE domain = ${domain} AND path IS NOT NULL ORDER BY place DESC LIMIT 1`,
      core._number`SELECT max(at) FROM placed WHERE domain = ${domain}`,
    ),

  /** Whether the peer's homeserver has yet to be told that the sender has erased the chat. */
  purgeWaits: (domain: string, from: string, to: string): boolean =>
    core._has`SELECT 1 FROM outbox WHERE payer = ${from} AND domain = ${domain} AND path LIKE '%/conv-purge'
      AND body ->> '$.to' = ${to}`,

  /** Removes a request that the other homeserver has received, directly or over dead-drop nodes. */
  removeOutbox(id: string): void {
    for (const table of ['outbox', 'placed']) core._run`DELETE FROM ${raw(table)} WHERE id = ${id}`;
  },

  countOutboxTry(id: string): void {
    core._run`UPDATE outbox SET attempts = attempts + 1 WHERE id = ${id}`;
  },

  /**
   * Removes waiting requests that a newer one replaces: older settings of the same chat, or older edits of the same
   * message. If they were sent later, they would undo the newer one.
   */
  removeOvertaken({ domain, path, body }: ChatSetting): void {
    for (const table of ['outbox', 'placed']) {
      core._run`DELETE FROM ${raw(table)} WHERE payer = ${String(body.from)} AND domain = ${domain}
        AND path = ${path} AND body ->> '$.to' = ${String(body.to)}
        AND body ->> '$.msgId' IS ${nonEmpty(body.msgId)}
        AND body ->> '$.toDevice' IS ${nonEmpty(body.toDevice)}
        AND coalesce(body ->> '$.editedAt', body ->> '$.at', 0) <= ${Number(body.editedAt ?? body.at) || 0}`;
    }
  },

  /** The next message for a silent homeserver whose sender was not told yet. It is marked as told. */
  takeStaleOutbox(domain: string, end: number, before: number): PostItem | null {
    const row = core._get`UPDATE outbox SET staleSent = 1 WHERE place = (
        SELECT place FROM outbox WHERE domain = ${domain} AND staleSent = 0 AND at < ${before} AND place <= ${end}
        ORDER BY at LIMIT 1) RETURNING ${raw(ITEM)}`;
    return toPost(row);
  },

  /**
   * Removes requests that were queued before `cutoffMs`, and gives them: a few at a time, oldest first. `lasts` chooses
   * between requests that wait longer than others, such as deletions, and all others.
   */
  pruneOutbox: (cutoffMs: number, limit = 100, lasts = false): OutboxItem[] =>
    takeExpired(core, 'outbox', { cutoffMs, limit, lasts }, toItem),
});
