/** Brings a notice to a user: directly on this homeserver, or else through the user's own one. */
import { AppError, within } from '@tarvesk/basics';
import { FEDERATION } from '@tarvesk/wire';
import type { FederationPostOptions, FederationResult } from '../federation/index.ts';
import type { NoticesNeeds } from './types.ts';

/**
 * How long a caller waits for the answer once the notice stands in the outbox. While a slow homeserver answers, notices
 * for further users would only be in memory, where a crash loses them.
 */
export const WRITTEN_MS = 200;

const NOBODY: FederationResult = { ok: true };
const WAITING: FederationResult = { ok: false, queued: true };

/** Sends `body` to the user's homeserver, to the route `name`. Null when the user lives here. */
export const createRouteAway =
  ({ rules, federationPost }: NoticesNeeds) =>
  async (
    userId: string,
    name: string,
    body: object,
    options?: FederationPostOptions,
  ): Promise<FederationResult | null> => {
    if (rules.isLocal(userId)) return null;
    const domain = rules.domainOf(userId);
    if (!domain) return NOBODY;
    const { promise: isWritten, resolve: written } = Promise.withResolvers<void>();
    const sent = federationPost(domain, FEDERATION + name, body, { ...options, written });
    if (!options?.isAfterthought) return sent;
    return (await Promise.race([sent, isWritten.then(() => within(WRITTEN_MS, sent))])) ?? WAITING;
  };

/** Fails when a notice was neither answered nor queued: only the caller can try again. */
export function assertNotLost(result: FederationResult): void {
  if (result.ok || result.queued || result.gone || result.status !== undefined) return;
  throw new AppError('Запрос не отправлен и не сохранён, повторите позже', { status: 503 });
}

export type RouteAway = ReturnType<typeof createRouteAway>;
