/** Asks a user's own homeserver what only that one knows. */
import { FEDERATION, isFields, withQuery } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { Federation } from './types.ts';

export const createAskHome =
  (
    { domainOf }: Pick<Rules, 'domainOf'>,
    federationGet: Federation['federationGet'],
  ): Federation['askHome'] =>
  async (userId, route, { timeoutMs, query = { userId } }) => {
    const domain = domainOf(userId);
    const answer = domain
      ? await federationGet(domain, withQuery(FEDERATION + route, query), timeoutMs)
      : null;
    return answer && isFields(answer.data) ? { status: answer.status, data: answer.data } : null;
  };
