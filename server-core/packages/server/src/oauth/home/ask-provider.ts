/** Asks the network's provider, or another server that calls itself one, in the name of a user of this server. */
import { AppError } from '@tarvesk/basics';
import { FEDERATION, type Fields, fieldsOf } from '@tarvesk/wire';
import { Reply } from '../../http/route.ts';
import { ANSWER_MS } from '../login-events.ts';
import type { OAuthNeeds, ProviderNames } from '../needs.ts';

/** What users of all homeservers ask of the provider, by the names of the routes. */
export type ProviderOps = Readonly<Record<string, (user: string, body: Fields) => object>>;

/** `silent` is the text for the user when no answer comes. `own` is used where this server is the provider itself. */
export const createAskProvider =
  ({ federation, isProvider, providerDomain }: OAuthNeeds & ProviderNames, own: ProviderOps) =>
  async (
    provider: string,
    route: string,
    user: string,
    body: object,
    silent: string,
    timeoutMs = ANSWER_MS,
  ): Promise<Reply> => {
    const act = isProvider && provider === providerDomain ? own[route] : undefined;
    if (act) return new Reply(200, act(user, { ...body }));
    // The provider believes a homeserver about its own users only.
    const signed = { ...body, from: user };
    const answer = await federation.federationAsk(provider, FEDERATION + route, signed, timeoutMs, user);
    if (!answer) throw new AppError(silent, { status: 502 });
    return new Reply(answer.status, fieldsOf(answer.data));
  };

export type AskProvider = ReturnType<typeof createAskProvider>;
