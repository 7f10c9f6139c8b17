/** Messages that clients leave here to go out later. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { get, post, type Route, refuse } from '../route.ts';

export const scheduleRoutes = ({ messages, store }: Pick<Services, 'messages' | 'store'>): Route[] => [
  post('schedule', 'user', async ({ userId, body }) => ({
    ok: true,
    ...messages.schedule(userId, await body()),
  })),
  get('scheduled', 'user', ({ userId }) => ({ items: store.listScheduled(userId) })),
  post('schedule/cancel', 'user', async ({ userId, body }) => {
    const { id } = await body();
    return store.delScheduled(asText(id), userId) ? { ok: true } : refuse(404, 'не найдено');
  }),
];
