/**
 * Routes for the sealed copies of messages that an account keeps. The user's devices write and delete them, and follow
 * each other's changes.
 */
import { archivedChat } from '../../messages/archive.ts';
import { PAGE_BYTES, pageSize } from '../../store/index.ts';
import { any, deed, get, grouped, Reply, type Routes, refuse } from '../route.ts';
import { lazily, writeList } from '../streamed-list.ts';

export const archiveRoutes: Routes = ({ store, messages: { archive } }) =>
  grouped([
    deed('archive/put', 'user', async ({ userId, body }) => {
      const { stored, bytes } = await archive.put(userId, (await body()).items);
      if (stored === null) {
        return new Reply(413, { error: 'Архив переписки переполнен', code: 'archive-full', bytes });
      }
      return { stored, head: store.archiveHead(userId) };
    }),

    deed('archive/forget', 'user', async ({ userId, body }) => {
      const { chat, msgIds } = await body();
      const forgotten = await archive.forget(userId, archivedChat(chat), msgIds);
      return { forgotten, head: store.archiveHead(userId) };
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
      const chat = archivedChat(query.get('chat'));
      const limit = pageSize(query.get('limit'), 100, 1000);
      const { items, more } = store.archivePage(userId, chat, Number(query.get('before')), limit);
      return writeList(request, 'items', lazily(items, JSON.stringify), { more });
    }),

    get('archive/stats', 'user', async ({ userId }) => ({
      ...(await archive.stats(userId)),
      max: archive.maxBytes,
    })),

    any('archive/*', 'user', () => refuse(404, 'Неизвестный маршрут')),
  ]);
