/** The public keys with which a first message to somebody is encrypted. */
import { fieldsOf } from '@tarvesk/wire';
import { fedGet, get, Reply, type RouteRequest, type Routes, refuse } from '../route.ts';

export const bundleRoutes: Routes = (services) => {
  const {
    store,
    rules: { isLocal },
    delivery: { recipientGone, goneStatus, goneBody },
  } = services;

  function ownBundle(userId: string): Reply {
    const code = recipientGone(userId);
    const bundle = store.getBundle(userId);
    if (code) {
      // Nobody writes to an ended account any more, but others can still check what it has signed.
      const { pgpPublicKey } = { ...fieldsOf(bundle), ...store.getTombstone(userId) };
      return new Reply(goneStatus(code), {
        ...goneBody(userId, code),
        ...(pgpPublicKey ? { pgpPublicKey } : {}),
      });
    }
    return typeof bundle === 'object' && bundle !== null
      ? new Reply(200, bundle)
      : refuse(404, 'Пользователь не найден', 'no-keys');
  }

  async function peerBundle(userId: string, asker: RouteRequest): Promise<Reply> {
    const answer = await services.federation.askHome(userId, 'bundle', { asker });
    if (!answer) return refuse(502, 'Сервер получателя недоступен', 'server-unreachable');
    const { status, data } = answer;
    // Homeservers of older versions name no code for a user whom they don't know.
    const isUnknown = status === 404 && !('code' in data && data.code);
    return new Reply(status, isUnknown ? { ...data, code: 'no-such-user' } : data);
  }

  return [
    get('bundle', 'open', (request) => {
      const userId = request.query.get('userId') ?? '';
      if (isLocal(userId)) return ownBundle(userId);
      return peerBundle(userId, request);
    }),
    fedGet('bundle', ({ query }) => ownBundle(query.get('userId') ?? '')),
  ];
};
