/** Routes for the public keys with which the first message to a user is encrypted. */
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
      // Nobody writes to an ended account any more, so only its PGP key is given. With that, others can still check
      // what the account has signed.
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
    // Older homeservers answer 404 without a code when they don't know a user.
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
