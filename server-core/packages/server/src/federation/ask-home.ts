/** Asks a user's own homeserver what only that one knows. */
import { FEDERATION, isFields, withQuery } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { CallerLimit } from './caller-limit.ts';
import type { PeerAnswer } from './types.ts';

/**
 * Another homeserver's answer if a client may see it, else null. Status 401 is held back: the client would take it for
 * this server's answer, and sign out.
 */
export const forClients = (answer: PeerAnswer | null): PeerAnswer | null =>
  answer && (answer.status === 200 || (answer.status >= 400 && answer.status <= 599 && answer.status !== 401))
    ? answer
    : null;

/** The caller whose request makes this server ask another one. */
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

/** How long the other homeserver may take. A client waits for its answer. */
const USUAL_MS = 10_000;

interface HomeQuestion {
  timeoutMs?: number;
  query?: Readonly<Record<string, unknown>>;
  /**
   * The caller whose request has led to this question. Users of this server may have unknown homeservers searched for.
   * Strangers may cause only a limited number of questions at a time, counted by address.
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
