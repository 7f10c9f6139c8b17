/** Reads for other homeservers: who is online, and whether a destructive request really came from here. */
import type { Services } from '../../services.ts';
import { fedGet, fedPost, type Route } from '../route.ts';

const MAX_USERS = 500;

export const readRoutes = ({
  store,
  federation,
  rules: { isLocal },
  presence: { presenceView },
}: Pick<Services, 'store' | 'rules' | 'presence' | 'federation'>): Route[] => [
  fedPost('presence-batch', async ({ body }) => {
    const { userIds } = await body();
    const asked: unknown[] = Array.isArray(userIds) ? userIds.slice(0, MAX_USERS) : [];
    const ours = asked.filter((userId): userId is string => typeof userId === 'string' && isLocal(userId));
    return {
      presence: Object.fromEntries(ours.map((userId) => [userId, { online: presenceView(userId).online }])),
    };
  }),
  fedGet('presence', ({ query }) => {
    const userId = query.get('userId') ?? '';
    return isLocal(userId)
      ? { userId, ...presenceView(userId) }
      : { userId, online: false, lastSeen: 0, unknown: true };
  }),
  fedGet('verify', ({ query }) => {
    const id = query.get('id') ?? '';
    const pending = store.fedPendingGet(id);
    if (pending) return { ok: true, path: pending.path, hash: pending.hash };
    const proof = federation.proofFor(id);
    return { ok: false, ...(proof && { proof }) };
  }),
];
