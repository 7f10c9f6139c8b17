/** Asks a user's own homeserver what only that one knows. */
import { FEDERATION, isFields, withQuery } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import { type CallerLimit, createCallerLimit } from './caller-limit.ts';
import type { Federation } from './types.ts';

export const createAskHome =
  (
    { domainOf }: Pick<Rules, 'domainOf'>,
    federationGet: Federation['federationGet'],
    limited: CallerLimit = createCallerLimit(),
  ): Federation['askHome'] =>
  async (userId, route, { timeoutMs, query = { userId }, stranger }) => {
    const domain = domainOf(userId);
    if (!domain) return null;
    const ask = () => federationGet(domain, withQuery(FEDERATION + route, query), timeoutMs);
    const answer = await (stranger ? limited(stranger, ask) : ask());
    return answer && isFields(answer.data) ? { status: answer.status, data: answer.data } : null;
  };
