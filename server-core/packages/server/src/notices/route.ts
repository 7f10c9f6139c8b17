/** A notice reaches its user here at once, and a user elsewhere through that user's homeserver. */
import { AppError } from '@tarvesk/basics';
import { FEDERATION } from '@tarvesk/wire';
import type { FederationPostOptions, FederationResult } from '../federation/index.ts';
import type { NoticesNeeds } from './types.ts';

const NOBODY: FederationResult = { ok: true };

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
    return domain ? federationPost(domain, FEDERATION + name, body, options) : NOBODY;
  };

/** Neither was it answered nor does it wait: only the caller can still see to it. */
export function assertNotLost(result: FederationResult): void {
  if (result.ok || result.queued || result.gone || result.status !== undefined) return;
  throw new AppError('Запрос не отправлен и не сохранён, повторите позже', { status: 503 });
}

export type RouteAway = ReturnType<typeof createRouteAway>;
