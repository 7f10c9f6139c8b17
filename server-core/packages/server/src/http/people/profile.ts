/** Routes for what people show of themselves: name, picture and bio. */
import { AppError } from '@tarvesk/basics';
import { createProfiles } from '../../accounts/public-profile.ts';
import { fedGet, get, post, type Reply, type RouteRequest, type Routes, refuse, toReply } from '../route.ts';

export const profileRoutes: Routes = (services) => {
  const {
    rules: { isLocal },
  } = services;
  const { publicProfile, change } = createProfiles(services);

  async function peerProfile(userId: string, asker: RouteRequest): Promise<Reply> {
    const answer = await services.federation.askHome(userId, 'profile', { asker });
    if (!answer) throw new AppError('Сервер пользователя недоступен');
    return toReply(answer);
  }

  return [
    get('profile', 'open', (request) => {
      const userId = request.query.get('userId');
      if (!userId) return refuse(400, 'Нужен userId');
      if (isLocal(userId)) return publicProfile(userId);
      return peerProfile(userId, request);
    }),
    fedGet('profile', ({ query }) => {
      const userId = query.get('userId');
      return userId ? publicProfile(userId) : refuse(400, 'Нужен userId');
    }),
    post('profile', 'user', async ({ userId, body }) => change(userId, await body())),
  ];
};
