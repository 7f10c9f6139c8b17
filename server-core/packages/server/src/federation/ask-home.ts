/** Asks a user's own homeserver what only that one knows. */
import { FEDERATION, isFields, withQuery } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { CallerLimit } from './caller-limit.ts';
import type { PeerAnswer } from './types.ts';

/**
 * A peer's answer as far as it may go on to a client; null when it may not. On 401 the client would end its session with
 * this server, which only repeats the answer.
 */
export const forClients = (answer: PeerAnswer | null): PeerAnswer | null =>
  answer && (answer.status === 200 || (answer.status >= 400 && answer.status <= 599 && answer.status !== 401))
    ? answer
    : null;

/** A request that makes this server ask. */
export interface HomeAsker {
  auth(): string | null;
  readonly address: string;
}

/** A guarded GET of a JSON document on another homeserver; null when no answer came. */
export type FederationGet = (
  domain: string,
  path: string,
  timeoutMs: number,
  user?: string,
) => Promise<PeerAnswer | null>;

/** A client waits for it. */
const USUAL_MS = 10_000;

interface HomeQuestion {
  timeoutMs?: number;
  query?: Readonly<Record<string, unknown>>;
  /**
   * Who makes us ask: a user of this server, who has searches of his own for unknown servers, or somebody without a login,
   * whose address may cause only so many questions at a time.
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
