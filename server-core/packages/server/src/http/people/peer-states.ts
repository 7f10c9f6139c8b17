/** Routes that tell whether users still exist. */
import { createPeerStates, isLooseUserId } from '../../accounts/peer-states.ts';
import { fedGet, fedPost, get, post, type Routes, refuse } from '../route.ts';

export const peerStateRoutes: Routes = (services) => {
  const { localState, localStates, statesOf, stateOf } = createPeerStates(services);
  return [
    post('peer-states', 'user', async ({ body }) => ({ states: await statesOf(await body()) })),
    get('peer-state', 'user', ({ query }) => {
      const userId = query.get('userId');
      return isLooseUserId(userId) ? stateOf(userId) : refuse(400, 'Неверный адрес');
    }),
    fedPost('peer-states', async ({ body }) => ({ states: localStates(await body()) })),
    fedGet('peer-state', ({ query }) => {
      const userId = query.get('userId') ?? '';
      return services.rules.isLocal(userId) ? localState(userId) : refuse(400, 'Не тот сервер');
    }),
  ];
};
