/** Passes what users do about sites and grants on to the network's provider. */
import { AppError } from '@tarvesk/platform';
import { FEDERATION, type Fields, fieldsOf } from '@tarvesk/wire';
import { Reply } from '../http/route.ts';
import type { OAuthNeeds } from './needs.ts';

const PROVIDER_MS = 15_000;

export const createToProvider =
  ({ federation }: Pick<OAuthNeeds, 'federation'>, providerDomain: string) =>
  async (route: 'oauth-sites' | 'oauth-grants', user: string, body: Fields): Promise<Reply> => {
    const payload = { ...body, from: user };
    const answer = await federation.federationAsk(
      providerDomain,
      FEDERATION + route,
      payload,
      PROVIDER_MS,
      user,
    );
    if (!answer) {
      throw new AppError(`Сервер входа ${providerDomain} недоступен — попробуйте позже`, { status: 502 });
    }
    return new Reply(answer.status, fieldsOf(answer.data));
  };
