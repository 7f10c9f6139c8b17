/** Asks a user's own homeserver what only that one knows. */
import { FEDERATION, isFields, withQuery } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { CallerLimit } from './caller-limit.ts';
import type { PeerAnswer } from './types.ts';

/**
 * Another homeserver's answer, if it may go on to a client, else null. On status 401 the client would end its session
 * with this server, which only passes the answer on.
 */
export const forClients = (answer: PeerAnswer | null): PeerAnswer | null =>
  answer && (answer.status === 200 || (answer.status >= 400 && answer.status <= 599 && answer.status !== 401))
    ? answer
    : null;

/** The request of somebody for whom this server asks. */
export interface HomeAsker {
  auth(): string | null;
  readonly address: string;
}

/** Fetches a JSON document from another homeserver for one of this server's users. Null when no answer came. */
export type FederationGet = (
  domain: string,
  path: string,
  timeoutMs: number,
  user?: string,
) => Promise<PeerAnswer | null>;

/** A client waits for the answer meanwhile. */
const USUAL_MS = 10_000;

interface HomeQuestion {
  timeoutMs?: number;
  query?: Readonly<Record<string, unknown>>;
  /**
   * The request that causes the question. A user of this server may search for unknown homeservers. Somebody without
   * a login may cause only so many questions at a time, counted by the address.
   */
  asker?: HomeAsker;
}

export const createAskHome =
  ({ domainOf }: Pick<Rules, 'domainOf'>, federationGet: FederationGet, limited: CallerLimit) =>
  async (
    userId: string,
    route: string,
    { timeoutMs = USUAL_MS, query = { userId }, asker }: HomeQuestion = {},
  ): Promise<{ status: number; data: Record<string, unknown> } | null> => {
    const domain = domainOf(userId);
    if (!domain) return null;
    const user = asker?.auth() ?? undefined;
    const ask = () => federationGet(domain, withQuery(FEDERATION + route, query), timeoutMs, user);
    const answer = forClients(await (asker && !user ? limited(asker.address, ask) : ask()));
    return answer && isFields(answer.data) ? { status: answer.status, data: answer.data } : null;
  };
