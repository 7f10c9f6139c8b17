/** Requests to other homeservers that wait for another try. */
import type { Row } from '@tarvesk/platform';
import { FEDERATION, fieldsOf, isRoomId, nonEmpty } from '@tarvesk/wire';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { PAGE_BYTES, readWithin } from '../database/limits.ts';
import { LASTS, LINE } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';

interface Waiting {
  readonly id: string;
  readonly domain: string;
  /** When it was queued; expiry counts from here. */
  readonly at: number;
  readonly attempts: number;
}

export interface PostItem extends Waiting {
  readonly kind?: undefined;
  readonly path: string;
  readonly body: Record<string, unknown>;
  /** The sender has been told that the other server is silent. */
  readonly staleSent?: boolean;
}

export interface MediaItem extends Waiting {
  readonly kind: 'media';
  readonly mediaId: string;
}

export type OutboxItem = PostItem | MediaItem;

/** A request with its place in the order of queueing. */
export type QueuedPost = PostItem & { readonly place: number };

/** Where the setting of a direct chat goes, and for whom it is. */
export type ChatSetting = Pick<PostItem, 'domain' | 'path' | 'body'>;

/** No user stands for the notices that name none. */
export interface WaitingUser {
  readonly domain: string;
  readonly user: string;
}

const SEND = `${FEDERATION}send`;
const RECEIPT = `${FEDERATION}receipt`;
const ITEM = 'place, id, domain, path, at, attempts, staleSent, body';

/** Whose requests stand in the line: no user's, where they tell of a room. */
export const userIn = (line: string): string => (isRoomId(line) ? '' : line);

/** The user who has caused a request. Strangers cause receipts in a user's name, and notices name no sender: these are not his. */
export const causerOf = ({ path, body }: ChatSetting): string | null =>
  path === RECEIPT ? null : nonEmpty(body.from);

function payerOf(item: ChatSetting | MediaItem): string {
  if (!('body' in item)) return `>${item.domain}`;
  const { from, ev } = item.body;
  const line = nonEmpty(from) ?? nonEmpty(fieldsOf(ev).roomId) ?? '';
  return causerOf(item) ?? `${line}>${item.domain}${item.path}`;
}

/** Requests of one user go out in their order, and so does the news of one room, and the notices that name neither. */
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

/** Each may be as long as a request: never more of them than fit into memory, or the next start would fail at them, too. */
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

/** Each may go to another server, whose names anybody can invent. */
const MAX_COPIES = 5000;

const copyBody = (mediaId: string): string => JSON.stringify({ mediaId });

/** An item that waits already stays as it is. */
export function insertOutboxItem(core: StoreCore, item: OutboxItem): void {
  const isMedia = item.kind === 'media';
  const body = isMedia ? copyBody(item.mediaId) : JSON.stringify(item.body);
  // Only senders of messages are told of a silent server.
  const staleSent = isMedia || item.path !== SEND ? null : Number(item.staleSent === true);
  core._run`INSERT OR IGNORE INTO outbox (id, domain, path, payer, at, attempts, staleSent, body)
    VALUES (${item.id}, ${item.domain}, ${isMedia ? null : item.path}, ${payerOf(item)},
    ${item.at}, ${item.attempts}, ${staleSent}, ${body})`;
}

/** What goes out in the user's name, but not the news of what he has deleted; "?" is the character after ">". */
export function removeOutboxOf(core: StoreCore, userId: string): void {
  for (const table of ['outbox', 'placed']) {
    core._run`DELETE FROM ${raw(table)} WHERE (payer = ${userId} OR (payer >= ${`${userId}>`}
      AND payer < ${`${userId}?`})) AND NOT (${raw(LASTS)})`;
  }
}

export const outboxOps = (core: StoreCore) => ({
  enqueueOutbox: (item: OutboxItem): void => insertOutboxItem(core, item),

  /** The newest copies of media that wait, the oldest of them first. Whoever opens an older file gets it from its origin. */
  outboxCopies: (): MediaItem[] =>
    core._all`SELECT ${raw(ITEM)} FROM outbox WHERE place IN (
      SELECT place FROM outbox INDEXED BY idx_ob_copy WHERE path IS NULL ORDER BY place DESC LIMIT ${MAX_COPIES}
    ) ORDER BY place`
      .map(toItem)
      .filter((item) => item.kind === 'media'),

  hasOutboxCopy: (domain: string, mediaId: string): boolean =>
    core._has`SELECT 1 FROM outbox WHERE path IS NULL AND domain = ${domain} AND body = ${copyBody(mediaId)}`,

  hasOutbox: (id: string): boolean => core._has`SELECT 1 FROM outbox WHERE id = ${id}`,

  /** The place of the newest item; 0 when there is none. */
  outboxEnd: (): number => core._number`SELECT max(place) FROM outbox`,

  /** The first request for a server behind `after`, up to the place `end`, of one line or of all. */
  nextOutbox(domain: string, after: number, end: number, line?: string): QueuedPost | null {
    const inLine = line === undefined ? raw('TRUE') : sql`(${raw(LINE)}) = ${line}`;
    const row = core._get`SELECT ${raw(ITEM)} FROM outbox WHERE domain = ${domain} AND ${inLine}
      AND place > ${after} AND place <= ${end} AND path IS NOT NULL ORDER BY place LIMIT 1`;
    return toPost(row);
  },

  /** The newest of a line; null when none waits here. */
  lastOutbox: (domain: string, line: string): string | null =>
    core._texts`SELECT id FROM outbox WHERE domain = ${domain} AND (${raw(LINE)}) = ${line}
      AND path IS NOT NULL ORDER BY place DESC LIMIT 1`[0] ?? null,

  /** Whose requests wait for which servers, here or on nodes. */
  waitingUsers: (): WaitingUser[] =>
    core._all`SELECT domain, (${raw(LINE)}) AS user FROM outbox WHERE path IS NOT NULL
      UNION SELECT domain, (${raw(LINE)}) FROM placed`.map(({ domain, user }) => ({
      domain: String(domain),
      user: userIn(String(user)),
    })),

  /** The same for one server. */
  outboxLines: (domain: string): string[] =>
    core._texts`SELECT (${raw(LINE)}) FROM outbox WHERE domain = ${domain} AND path IS NOT NULL
      UNION SELECT (${raw(LINE)}) FROM placed WHERE domain = ${domain}`,

  isLineWaiting: (domain: string, line: string): boolean =>
    core._has`SELECT 1 FROM outbox WHERE domain = ${domain} AND (${raw(LINE)}) = ${line} AND path IS NOT NULL` ||
    core._has`SELECT 1 FROM placed WHERE domain = ${domain} AND (${raw(LINE)}) = ${line}`,

  /** When the first request to a server was queued; 0 when none waits. Media copies say nothing about it. */
  oldestOutbox: (domain: string): number =>
    core._number`SELECT at FROM outbox WHERE domain = ${domain} AND path IS NOT NULL ORDER BY place LIMIT 1`,

  /** When the newest request to a server was queued that waits here or on nodes; 0 when none does. */
  newestWaiting: (domain: string): number =>
    Math.max(
      core._number`SELECT at FROM outbox WHERE domain = ${domain} AND path IS NOT NULL ORDER BY place DESC LIMIT 1`,
      core._number`SELECT max(at) FROM placed WHERE domain = ${domain}`,
    ),

  /** Whether the peer's server has yet to hear that the sender has erased the chat. */
  purgeWaits: (domain: string, from: string, to: string): boolean =>
    core._has`SELECT 1 FROM outbox WHERE payer = ${from} AND domain = ${domain} AND path LIKE '%/conv-purge'
      AND body ->> '$.to' = ${to}`,

  /** The other server has the request, by whatever road. */
  removeOutbox(id: string): void {
    for (const table of ['outbox', 'placed']) core._run`DELETE FROM ${raw(table)} WHERE id = ${id}`;
  },

  countOutboxTry(id: string): void {
    core._run`UPDATE outbox SET attempts = attempts + 1 WHERE id = ${id}`;
  },

  /** Removes the waiting settings of a chat or edits of a message that this one makes void: delivered later, they would undo it. */
  removeOvertaken({ domain, path, body }: ChatSetting): void {
    for (const table of ['outbox', 'placed']) {
      core._run`DELETE FROM ${raw(table)} WHERE payer = ${String(body.from)} AND domain = ${domain}
        AND path = ${path} AND body ->> '$.to' = ${String(body.to)}
        AND body ->> '$.msgId' IS ${nonEmpty(body.msgId)}
        AND body ->> '$.toDevice' IS ${nonEmpty(body.toDevice)}
        AND coalesce(body ->> '$.editedAt', body ->> '$.at', 0) <= ${Number(body.editedAt ?? body.at) || 0}`;
    }
  },

  /** The next message for a server, up to the place `end`, whose sender was not yet told of its silence. */
  takeStaleOutbox(domain: string, end: number, before: number): PostItem | null {
    const row = core._get`UPDATE outbox SET staleSent = 1 WHERE place = (
        SELECT place FROM outbox WHERE domain = ${domain} AND staleSent = 0 AND at < ${before} AND place <= ${end}
        ORDER BY at LIMIT 1) RETURNING ${raw(ITEM)}`;
    return toPost(row);
  },

  /** Removes items that were queued before `cutoffMs`, oldest first, and gives them; a few at a time. Those that last are apart. */
  pruneOutbox: (cutoffMs: number, limit = 100, lasts = false): OutboxItem[] =>
    takeExpired(core, 'outbox', { cutoffMs, limit, lasts }, toItem),
});
