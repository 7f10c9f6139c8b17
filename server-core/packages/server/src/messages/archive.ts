/** The archive of an account: sealed copies of its messages. Each user has a limited size for it. */

import { AppError, BoundedMap, inChunks } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import { isFields, MAX_ARCHIVED, textsOf } from '@tarvesk/wire';
import { ROW_BYTES, userPays } from '../accounts/intake.ts';
import { numberFromEnv } from '../config/sources.ts';
import type { Services } from '../services.ts';
import type { NewArchiveCopy } from '../store/index.ts';

const MAX_ITEMS = 500;
const MAX_FORGOTTEN = 20_000;
/** Copies of a long chat are removed in steps of this many, so that requests of others are answered in between. */
const FORGOTTEN_A_STEP = 200;
const MAX_REMEMBERED_SIZES = 10_000;
const LEAST_MAX_BYTES = 64 * 1024 * 1024;
const USUAL_MAX_BYTES = 2 * 1024 ** 3;

const CHAT = /^[A-Za-z0-9_.:!@-]{1,64}$/;
const MESSAGE_ID = /^[A-Za-z0-9_.:!@-]{1,128}$/;

const isId = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value);

/** The chat of an archived message: a peer or a room. */
export function archivedChat(value: unknown): string {
  if (!isId(value, CHAT)) throw new AppError('Нужен chat', { status: 400 });
  return value;
}

const wholeNumber = (value: unknown, least: number): number =>
  typeof value === 'number' ? Math.max(least, Math.floor(value)) : least;

/** A malformed item is left out, and the others are stored. */
function toCopy(item: unknown): NewArchiveCopy | [] {
  if (!isFields(item)) return [];
  const { chat, msgId, at, ver, blob } = item;
  if (!isId(chat, CHAT) || !isId(msgId, MESSAGE_ID)) return [];
  if (typeof blob !== 'string' || !blob || blob.length > MAX_ARCHIVED) return [];
  return { chat, msgId, at: wholeNumber(at, 0), ver: wholeNumber(ver, 1), blob };
}

export function createArchive({
  store,
  intake,
  archiveMaxBytes = numberFromEnv('TARVESK_ARCHIVE_MAX_BYTES', USUAL_MAX_BYTES, LEAST_MAX_BYTES),
}: Pick<Services, 'store' | 'intake'> & { archiveMaxBytes?: number }) {
  /** By user, the archive's size when last counted, and all that was written since. Deleted copies still count. */
  const sizes = new BoundedMap<string, number>({ max: MAX_REMEMBERED_SIZES });

  async function stats(userId: string): Promise<{ count: number; bytes: number; head: number }> {
    let [count, bytes, head] = [0, 0, 0];
    for (const some of store.archiveSizes(userId)) {
      for (const one of some) [count, bytes, head] = [count + 1, bytes + one.bytes, Math.max(head, one.useq)];
      await turnOf([userId]);
    }
    return { count, bytes, head };
  }

  /** Gives the size of a user's archive. It is counted again only when the remembered size would refuse a write. */
  async function archiveSize(userId: string): Promise<number> {
    const known = sizes.get(userId);
    return known !== undefined && known <= archiveMaxBytes ? known : (await stats(userId)).bytes;
  }

  return {
    maxBytes: archiveMaxBytes,
    stats,

    /** `stored` is null when the archive is full and nothing was taken. `bytes` is its size. */
    async put(userId: string, items: unknown): Promise<{ stored: number | null; bytes: number }> {
      const copies = Array.isArray(items) ? items.slice(0, MAX_ITEMS).flatMap(toCopy) : [];
      const bytes = await archiveSize(userId);
      if (bytes > archiveMaxBytes) return { stored: null, bytes };
      intake.records.assertRoom(userPays(userId));
      const { n: stored, bytes: added } = store.archivePut(userId, copies);
      sizes.set(userId, bytes + added);
      intake.records.add(userPays(userId), added + stored * ROW_BYTES);
      return { stored, bytes: bytes + added };
    },

    /** Removes copies from the archive. Without ids the whole chat goes. A list of wrong ids removes nothing. */
    async forget(userId: string, chat: string, msgIds: unknown): Promise<number> {
      intake.needful.take(userPays(userId), msgIds);
      const named = Array.isArray(msgIds) && msgIds.length > 0;
      const listed = textsOf(msgIds).filter((id) => MESSAGE_ID.test(id));
      const ids = named
        ? inChunks(listed.slice(0, MAX_FORGOTTEN), FORGOTTEN_A_STEP)
        : store.archivedIds(userId, chat, FORGOTTEN_A_STEP);
      let forgotten = 0;
      for (const some of ids) {
        forgotten += store.archiveForget(userId, chat, some);
        await turnOf([userId]);
      }
      if (forgotten > 0) {
        const detail = named ? 'сообщения' : 'весь чат';
        store.logDel('archive-forget', { userId, n: forgotten, detail });
      }
      return forgotten;
    },
  };
}
