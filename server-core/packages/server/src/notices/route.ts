/** A notice reaches its user here at once, and a user elsewhere through that user's homeserver. */
import { AppError, within } from '@tarvesk/basics';
import { FEDERATION } from '@tarvesk/wire';
import type { FederationPostOptions, FederationResult } from '../federation/index.ts';
import type { NoticesNeeds } from './types.ts';

/**
 * A notice that waits in the outbox gets so long to arrive. Whoever tells many of a slow server goes on to the next, which
 * would be in memory alone all the while.
 */
export const WRITTEN_MS = 200;

const NOBODY: FederationResult = { ok: true };
const WAITING: FederationResult = { ok: false, queued: true };

/** Sends `body` to the route `name` of the user's homeserver; null when the user lives here. */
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

/** Neither was it answered nor does it wait: only the caller can still see to it. */
export function assertNotLost(result: FederationResult): void {
  if (result.ok || result.queued || result.gone || result.status !== undefined) return;
  throw new AppError('Запрос не отправлен и не сохранён, повторите позже', { status: 503 });
}

export type RouteAway = ReturnType<typeof createRouteAway>;
