/**
 * The account archive: the host's own message records, sealed, on the homeserver. A new device rebuilds its chats from it;
 * the homeserver does not learn with whom the user talks.
 */
import { inChunks } from '@tarvesk/basics';
import { sealJSON } from '@tarvesk/crypto';
import { bytesToHex, concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import {
  asText,
  CLIENT,
  type Fields,
  isFields,
  listOf,
  MAX_ARCHIVED,
  nonEmpty,
  numberOr,
  textOr,
  withQuery,
} from '@tarvesk/wire';
import { boundTo, misplaced } from '../inbound/binding.ts';
import type { Client } from '../types/client.ts';

interface ArchiveRecord {
  readonly chat: string;
  readonly msgId: string;
  /** When the message was written, ms. */
  readonly at: number;
  /** A record with a higher version replaces the stored one. */
  readonly ver?: number;
  /** The host's own message object. */
  readonly rec: unknown;
}

interface Position {
  readonly msgId: string;
  readonly at: number;
  readonly useq: number;
}

export interface ArchivedMessage extends Position {
  readonly del?: undefined;
  readonly chat: string;
  readonly ver: number;
  readonly rec: unknown;
}

interface ArchivedDeletion extends Position {
  readonly del: true;
  /** The chat's name on the homeserver, as `archiveTag` gives it. */
  readonly tag: string | null;
}

export interface ArchiveMembers {
  /** The name under which the homeserver files a chat; null without the account's keys. */
  archiveTag(chatId: string): string | null;
  /** Returns how many records were new. An archive that is full raises an error with the code "archive-full". */
  archivePut(items: readonly ArchiveRecord[]): Promise<number>;
  /** Forgets these messages, or without ids the whole chat. A forgotten record never comes back. */
  archiveForget(chatId: string, msgIds?: readonly string[] | null): Promise<number>;
  /**
   * Gives records that have changed since a position. Hosts store `next` and ask again from there while `more` is true.
   * A new device starts at 0.
   */
  archiveChanges(
    after?: number,
    limit?: number,
  ): Promise<{ items: (ArchivedMessage | ArchivedDeletion)[]; head: number; more: boolean; next: number }>;
  /** A page of one chat's records from before a time, the newest first. */
  archivePage(
    chatId: string,
    before?: number,
    limit?: number,
  ): Promise<{ items: ArchivedMessage[]; more: boolean }>;
  archiveStats(): Promise<Fields | null>;
}

const ARCHIVE = `${CLIENT}archive/`;
const BATCH = 200;
/** Homeservers refuse requests of more than 25 MiB. */
const MAX_REQUEST = 16 * 2 ** 20;

/** The id of an archived message, in the characters that homeservers accept. */
const entryId = (msgId: unknown): string =>
  asText(msgId)
    .slice(0, 128)
    .replace(/[^A-Za-z0-9_.:!@-]/g, '_');

const whole = (value: unknown, least: number): number => Math.max(least, Math.floor(Number(value) || 0));

const pageSize = (limit: unknown, most: number, usual: number): number =>
  Math.min(most, Math.max(1, Math.floor(numberOr(limit, usual))));

export function archive(c: Client): ArchiveMembers {
  const ask = (path: string, query: Fields): Promise<Fields> => c._get(withQuery(ARCHIVE + path, query));

  function open(row: unknown): ArchivedMessage | ArchivedDeletion | null {
    if (!isFields(row)) return null;
    const position = {
      msgId: textOr(row.msgId, ''),
      at: numberOr(row.at, 0),
      useq: numberOr(row.useq, 0),
    };
    if (row.del) return { del: true, ...position, tag: nonEmpty(row.chat) };
    const opened = c.sync.open(row.blob) ?? {};
    const { chat, rec } = opened;
    const ver = numberOr(row.ver, 1);
    const { msgId, at } = position;
    if (!rec || typeof chat !== 'string' || misplaced(opened, { msgId, at, ver })) return null;
    return { chat, rec, ver, ...position };
  }

  const openAll = (rows: unknown[]) => rows.map(open).filter((entry) => entry !== null);

  function seal(key: Uint8Array, { chat, msgId, at, ver, rec }: ArchiveRecord) {
    const tag = chat && msgId && rec ? c.archiveTag(chat) : null;
    if (!tag) return null;
    try {
      const place = { msgId: entryId(msgId), at: whole(at, 0), ver: whole(ver, 1) };
      const blob = sealJSON(key, boundTo({ chat, rec }, place));
      return blob.length > MAX_ARCHIVED ? null : { chat: tag, ...place, blob };
    } catch {
      // A record that can't be written as JSON must not keep the others out of the archive.
      return null;
    }
  }

  async function put(items: readonly object[]): Promise<number> {
    if (items.length === 0) return 0;
    return numberOr((await c._post(`${ARCHIVE}put`, { items })).stored, 0);
  }

  return {
    archiveTag(chatId) {
      const key = c.sync.key();
      if (!key) return null;
      const name = utf8(`tarvesk-archive-chat-v1:${chatId}`);
      return bytesToHex(sha256(concatBytes(key, name))).slice(0, 32);
    },

    async archivePut(items) {
      // Without the account's keys nothing is archived: this device would seal records with keys of its own, and no
      // other one could open them.
      const key = c._keysMissing ? null : c.sync.key();
      if (!key || !Array.isArray(items)) return 0;
      let stored = 0;
      for (const part of inChunks(items, BATCH)) {
        let batch: object[] = [];
        let size = 0;
        for (const item of part) {
          const sealed = seal(key, item);
          if (!sealed) continue;
          if (size + sealed.blob.length > MAX_REQUEST) {
            stored += await put(batch);
            [batch, size] = [[], 0];
          }
          batch.push(sealed);
          size += sealed.blob.length;
        }
        stored += await put(batch);
      }
      return stored;
    },

    async archiveForget(chatId, msgIds = null) {
      const chat = c.archiveTag(chatId);
      if (!chat || msgIds?.length === 0) return 0;
      const body = { chat, ...(msgIds && { msgIds: msgIds.map(entryId) }) };
      return numberOr((await c._post(`${ARCHIVE}forget`, body)).forgotten, 0);
    },

    async archiveChanges(after = 0, limit = 500) {
      const since = Math.max(0, numberOr(after, 0));
      const reply = await ask('changes', { after: since, limit: pageSize(limit, 2000, 500) });
      const rows = listOf(reply.items).filter(isFields);
      // Records that this device can't open move the position as well. Otherwise it would ask for them for ever.
      const next = rows.reduce((highest, { useq }) => Math.max(highest, numberOr(useq, 0)), since);
      return { items: openAll(rows), head: numberOr(reply.head, 0), more: Boolean(reply.more), next };
    },

    async archivePage(chatId, before = 0, limit = 100) {
      const chat = c.archiveTag(chatId);
      if (!chat) return { items: [], more: false };
      const bound = Math.max(0, numberOr(before, 0));
      const { items, more } = await ask('page', { chat, before: bound, limit: pageSize(limit, 1000, 100) });
      const own = openAll(listOf(items)).filter((entry) => !entry.del && entry.chat === chatId);
      return { items: own as ArchivedMessage[], more: Boolean(more) };
    },

    archiveStats: () => c._get(`${ARCHIVE}stats`).catch(() => null),
  };
}
