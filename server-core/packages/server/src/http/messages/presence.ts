/** Clients report whether they are in use, and ask whether others are. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { get, post, type Route } from '../route.ts';

const REQUEST_MS = 5000;

type Needs = Pick<Services, 'rules' | 'delivery' | 'presence' | 'federation'>;

export const presenceRoutes = (services: Needs): Route[] => {
  const {
    rules: { isLocal },
    delivery: { isBlockedBy },
    presence: { presenceView, markActive },
    federation: { askHome },
  } = services;

  /** Null when the user's server does not tell. */
  async function askServer(userId: string): Promise<object | null> {
    const answer = await askHome(userId, 'presence', { timeoutMs: REQUEST_MS });
    return answer?.status === 200 ? answer.data : null;
  }

  return [
    get('presence', 'user', async ({ userId: me, query }) => {
      const userId = query.get('userId') ?? '';
      const unknown = { userId, online: false, lastSeen: 0, unknown: true };
      if (!isLocal(userId)) return (await askServer(userId)) ?? unknown;
      return isBlockedBy(userId, me) ? unknown : { userId, ...presenceView(userId) };
    }),

    post('presence', 'user', async ({ userId, body }) => {
      const { state, device } = await body();
      markActive(userId, asText(device), state !== 'away');
      return { ok: true };
    }),
  ];
};
