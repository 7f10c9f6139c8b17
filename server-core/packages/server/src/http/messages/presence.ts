/** Clients report whether they are in use, and ask whether others are. */
import { asText, FEDERATION, isFields } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { get, post, type Route } from '../route.ts';

const PATH = `${FEDERATION}presence`;
const REQUEST_MS = 5000;

type Needs = Pick<Services, 'rules' | 'delivery' | 'presence' | 'federation'>;

export const presenceRoutes = (services: Needs): Route[] => {
  const {
    rules: { isLocal, domainOf },
    delivery: { isBlockedBy },
    presence: { presenceView, markActive },
    federation: { federationGet },
  } = services;

  /** Null when the user's server does not tell. */
  async function askServer(userId: string): Promise<object | null> {
    const domain = domainOf(userId);
    if (!domain) return null;
    const path = `${PATH}?userId=${encodeURIComponent(userId)}`;
    const answer = await federationGet(domain, path, REQUEST_MS).catch(() => null);
    return answer?.status === 200 && isFields(answer.data) ? answer.data : null;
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
