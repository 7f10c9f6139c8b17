/** The account's sealed copies of its messages: written, forgotten and followed by the user's devices. */
import { BoundedMap } from '@tarvesk/platform';
import { isFields, textsOf } from '@tarvesk/wire';
import { numberFromEnv } from '../../config/sources.ts';
import type { Services } from '../../services.ts';
import { type NewArchiveCopy, PAGE_BYTES, pageSize } from '../../store/index.ts';
import { any, get, grouped, post, Reply, type Route, refuse } from '../route.ts';
import { lazily, writeList } from './streamed-list.ts';

const MAX_ITEMS = 500;
const MAX_BLOB = 256 * 1024;
const MAX_FORGOTTEN = 20_000;
const MAX_REMEMBERED_SIZES = 10_000;
const LEAST_MAX_BYTES = 64 * 1024 * 1024;
const USUAL_MAX_BYTES = 2 * 1024 ** 3;

const CHAT = /^[A-Za-z0-9_.:!@-]{1,64}$/;
const MESSAGE_ID = /^[A-Za-z0-9_.:!@-]{1,128}$/;
const NO_CHAT = refuse(400, 'Нужен chat');

const isId = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value);

const wholeNumber = (value: unknown, least: number): number =>
  typeof value === 'number' ? Math.max(least, Math.floor(value)) : least;

/** An item that does not fit is left out, and the others are kept. */
function toCopy(item: unknown): NewArchiveCopy | [] {
  if (!isFields(item)) return [];
  const { chat, msgId, at, ver, blob } = item;
  if (!isId(chat, CHAT) || !isId(msgId, MESSAGE_ID)) return [];
  if (typeof blob !== 'string' || !blob || blob.length > MAX_BLOB) return [];
  return { chat, msgId, at: wholeNumber(at, 0), ver: wholeNumber(ver, 1), blob };
}

export const archiveRoutes = (
  { store }: Pick<Services, 'store'>,
  maxBytes = numberFromEnv('TARVESK_ARCHIVE_MAX_BYTES', USUAL_MAX_BYTES, LEAST_MAX_BYTES),
): Route[] => {
  /** The size when it was last counted, and all that was written since: never less than the archive really has. */
  const sizes = new BoundedMap<string, number>({ max: MAX_REMEMBERED_SIZES });

  /** Counting walks through the whole archive, so it is done again only when it may decide. */
  function archiveSize(userId: string): number {
    const known = sizes.get(userId);
    return known !== undefined && known <= maxBytes ? known : store.archiveStats(userId).bytes;
  }

  return grouped([
    post('archive/put', 'user', async ({ userId, body }) => {
      const { items } = await body();
      const copies = Array.isArray(items) ? items.slice(0, MAX_ITEMS).flatMap(toCopy) : [];
      const bytes = archiveSize(userId);
      if (bytes > maxBytes) {
        return new Reply(413, { error: 'Архив переписки переполнен', code: 'archive-full', bytes });
      }
      const { n: stored, bytes: added } = store.archivePut(userId, copies);
      sizes.set(userId, bytes + added);
      return { ok: true, stored, head: store.archiveHead(userId) };
    }),

    post('archive/forget', 'user', async ({ userId, body }) => {
      const { chat, msgIds } = await body();
      if (!isId(chat, CHAT)) return NO_CHAT;
      const named = Array.isArray(msgIds) && msgIds.length > 0;
      const ids = textsOf(msgIds)
        .filter((id) => MESSAGE_ID.test(id))
        .slice(0, MAX_FORGOTTEN);
      // No id at all means the whole chat; ids of which none can be right must not.
      const forgotten = named && ids.length === 0 ? 0 : store.archiveForget(userId, chat, ids);
      if (forgotten > 0) {
        const detail = named ? 'сообщения' : 'весь чат';
        store.logDel('archive-forget', { userId, n: forgotten, detail });
      }
      return { ok: true, forgotten, head: store.archiveHead(userId) };
    }),

    get('archive/changes', 'user', ({ userId, query }) => {
      const limit = pageSize(query.get('limit'), 500, 2000);
      const items = store.archiveChanges(userId, Number(query.get('after')), limit, PAGE_BYTES);
      const head = store.archiveHead(userId);
      const last = items.at(-1);
      return { items, head, more: items.length >= limit || (last !== undefined && last.useq < head) };
    }),

    get('archive/page', 'user', async (request) => {
      const { userId, query } = request;
      const chat = query.get('chat');
      if (!isId(chat, CHAT)) return NO_CHAT;
      const limit = pageSize(query.get('limit'), 100, 1000);
      const items = store.archivePage(userId, chat, Number(query.get('before')), limit);
      return writeList(request, 'items', lazily(items, JSON.stringify), { more: items.length >= limit });
    }),

    get('archive/stats', 'user', ({ userId }) => ({ ...store.archiveStats(userId), max: maxBytes })),

    any('archive/*', 'user', () => refuse(404, 'Неизвестный маршрут')),
  ]);
};
