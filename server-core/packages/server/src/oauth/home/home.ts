/** The user's own server in a login: shows requests on the user's devices and carries the answer to the provider. */
import { AppError, listOf } from '@tarvesk/basics';
import { asText, type Fields, fieldsOf, localOf } from '@tarvesk/wire';
import { assertShortTexts } from '../../http/length.ts';
import { Reply } from '../../http/route.ts';
import { type LoginResult, OAUTH_REQ_TTL } from '../login-events.ts';
import type { OAuthParts } from '../needs.ts';
import type { PassedProfile, Pending } from '../records.ts';
import { avatarOf, readCard } from '../site-card.ts';
import type { AskProvider } from './ask-provider.ts';
import { homeAssertion } from './assertion.ts';

const MAX_SCOPES = 10;
const MAX_OPTIONS = 3;

const pendingKey = (provider: string, reqId: string): string => `${provider}|${reqId}`;

export function createHome(needs: OAuthParts & { askProvider: AskProvider }) {
  const { tables, rules, store, delivery, paces, notifyLogin, askProvider, now } = needs;
  const { pending } = tables;

  /** Reads a login request that another server wrote. Only the known fields are taken, and cut to size. */
  function readEvent(event: Fields): Pending {
    assertShortTexts(event);
    return {
      reqId: asText(event.reqId),
      provider: asText(event.provider),
      client: readCard(event.client),
      scopes: listOf(event.scopes).slice(0, MAX_SCOPES).map(asText),
      options: listOf(event.options).slice(0, MAX_OPTIONS).map(Number),
      // The provider's clock may be wrong, and its time would end the request at once, or never.
      expiresAt: now() + OAUTH_REQ_TTL,
      qr: Boolean(event.qr),
    };
  }

  const keep = (user: string, request: Pending): void =>
    pending.put(pendingKey(request.provider, request.reqId), request, user);

  function passedProfile(user: string): PassedProfile {
    const { displayName, avatar } = store.getProfile(user) ?? {};
    return {
      name: displayName || localOf(user),
      picture: avatarOf(`data:${avatar?.mime};base64,${avatar?.data}`),
    };
  }

  return {
    /** Asks the user's devices to confirm a login. Throws if the user doesn't exist or has forbidden such requests. */
    receiveLoginRequest(event: Fields): void {
      const user = asText(event.user);
      if (!rules.isLocal(user)) throw new AppError('Не наш пользователь', { status: 403 });
      const gone = delivery.recipientGone(user);
      if (gone === 'no-such-user') {
        throw new AppError('Такого пользователя нет', { status: 404, code: gone });
      }
      if (gone) throw new AppError('Аккаунт удалён', { status: 410, code: gone });
      if (store.getPrivacy(user)?.oauthLogin === false) {
        throw new AppError('Пользователь запретил вход на сайты через Тарвеск', { status: 403 });
      }
      if (!paces.mayPrompt(user))
        throw new AppError('Слишком много запросов входа — подождите минуту', {
          status: 403,
          code: 'too-many',
        });
      const request = readEvent(event);
      keep(user, request);
      notifyLogin(user, { type: 'oauth-login', ...request });
    },

    pendingOf: (user: string): Pending[] =>
      pending
        .list(user)
        .filter(({ expiresAt }) => expiresAt > now())
        .map(({ id: _id, _owner, _at, ...request }) => request),

    async answer(user: string, body: Fields): Promise<Reply> {
      const key = pendingKey(asText(body.provider), asText(body.reqId));
      const request = pending.get(key);
      if (request?._owner !== user)
        throw new AppError('Запрос не найден или устарел', {
          status: 404,
          code: 'expired',
        });
      // Two devices may answer at once. Only the first answer counts.
      pending.remove(key);
      // A device that connects later must not show the request again.
      store.forgetLogin(user, request.provider, request.reqId);
      if (now() > request.expiresAt)
        throw new AppError('Время на подтверждение вышло', { status: 410, code: 'expired' });

      const allow = body.allow === true;
      const result: LoginResult = {
        reqId: request.reqId,
        user,
        allow,
        choice: Number(body.choice) || 0,
        profile: allow && body.profile === true ? passedProfile(user) : null,
        remember: Boolean(body.remember),
        assertion: allow ? homeAssertion(needs, user, request) : null,
      };
      const silent = 'Сервер входа недоступен — попробуйте позже';
      return askProvider(request.provider, 'oauth-login-result', user, result, silent);
    },

    /** The user's app has scanned the QR code of a login page. */
    async claim(user: string, body: Fields): Promise<Reply> {
      const provider = asText(body.provider).toLowerCase();
      const [reqId, nonce] = [asText(body.reqId), asText(body.nonce)];
      const asked = { reqId, nonce, user };
      const reply = await askProvider(provider, 'oauth-login-claim', user, asked, 'Сервер входа недоступен');
      if (reply.status !== 200) return reply;
      // Provider and request id are those that the app has named, else the user could answer another login.
      const request = { ...readEvent(fieldsOf(reply.body)), provider, reqId };
      keep(user, request);
      return new Reply(200, { ...request, user });
    },
  };
}
