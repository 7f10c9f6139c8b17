/** Erasing a direct chat on both sides, and the auto-delete period that both sides share. */
import type { Services } from '../../services.ts';
import { get, post, Reply, type Route } from '../route.ts';

const PEERS_PERIOD = 'Срок автоудаления установил собеседник — изменить может только он';

export const conversationRoutes = ({ messages, store }: Pick<Services, 'messages' | 'store'>): Route[] => [
  post('conversation/delete', 'user', async ({ userId, body }) => ({
    ok: true,
    ...(await messages.eraseChat(userId, await body())),
  })),
  post('conversation/retention', 'user', async ({ userId, body }) => {
    const { ok, peer, current } = await messages.setChatRetention(userId, await body());
    return ok ? { ok, peer, ...current } : new Reply(403, { error: PEERS_PERIOD, current });
  }),
  get('dm-retention', 'user', ({ userId }) => ({ retention: store.dmRetentionAll(userId) })),
  get('purges', 'user', ({ userId }) => ({ purges: store.purgeMarks(userId) })),
];
