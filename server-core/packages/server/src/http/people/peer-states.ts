/** Whether users still exist. */
import { createPeerStates, isLooseUserId, type PeerStateNeeds } from '../../accounts/peer-states.ts';
import { fedGet, fedPost, get, post, type Route, refuse } from '../route.ts';

export function peerStateRoutes(services: PeerStateNeeds): Route[] {
  const { localState, localStates, statesOf, stateOf } = createPeerStates(services);
  return [
    post('peer-states', 'user', async ({ body }) => ({ states: await statesOf((await body()).userIds) })),
    get('peer-state', 'user', ({ query }) => {
      const userId = query.get('userId');
      return isLooseUserId(userId) ? stateOf(userId) : refuse(400, 'Неверный адрес');
    }),
    fedPost('peer-states', async ({ body }) => ({ states: localStates((await body()).userIds) })),
    fedGet('peer-state', ({ query }) => {
      const userId = query.get('userId') ?? '';
      return services.rules.isLocal(userId) ? localState(userId) : refuse(400, 'Не тот сервер');
    }),
  ];
}
