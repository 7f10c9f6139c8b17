/** The digital legacy: for owners, for their trustees here, and between homeservers. */
import type { LegacyAnswer } from '../../legacy/index.ts';
import type { Services } from '../../services.ts';
import { fedPost, get, post, Reply, type Route } from '../route.ts';

export type LegacyRouteNeeds = Pick<Services, 'legacy' | 'federation'>;

const reply = ({ status, data }: LegacyAnswer): Reply => new Reply(status, data);

export const legacyRoutes = ({ legacy, federation }: LegacyRouteNeeds): Route[] => [
  get('legacy', 'user', ({ userId }) => legacy.view(userId)),
  post('legacy', 'user', async ({ userId, body }) => ({
    ok: true,
    ...legacy.configure(userId, await body()),
  })),
  post('legacy/away', 'user', async ({ userId, body }) => ({
    ok: true,
    ...legacy.setAway(userId, (await body()).until),
  })),
  post('legacy/sealed', 'user', async ({ userId, body }) => ({
    ok: true,
    ...legacy.setLetter(userId, await body()),
  })),
  get('legacy/duties', 'user', ({ userId }) => ({ duties: legacy.listDuties(userId) })),
  post('legacy/respond', 'user', async ({ userId, body }) =>
    reply(await legacy.answer(userId, await body())),
  ),
  post('admin/legacy-veto', 'admin', async ({ userId: admin, body }) =>
    reply(legacy.veto((await body()).owner, admin)),
  ),
  fedPost('legacy-evt', async ({ req, fedOrigin, body }) =>
    reply(legacy.receiveEvent(fedOrigin, await body(), federation.fedSent(req))),
  ),
  fedPost('legacy-respond', async ({ fedOrigin, body }) =>
    reply(await legacy.receiveAnswer(fedOrigin, await body())),
  ),
];
