/** Decides for whom another homeserver may speak: by its signature, or by asking it back. */
import type { IncomingMessage } from 'node:http';
import { fedHash } from '@tarvesk/network';
import { isSuccess } from '@tarvesk/platform';
import { FEDERATION, type Fields, fieldsOf } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { FederationGet } from './ask-home.ts';
import type { CallerLimit } from './caller-limit.ts';

type DomainRules = Pick<Rules, 'domain' | 'domainOf' | 'isOurDomain'>;

const CONFIRM_TIMEOUT_MS = 8000;
const VERIFY = `${FEDERATION}verify?id=`;
/** Requests that must name a user in `from`. Without one they would act on all chats of the recipient. */
const NEEDS_SENDER = /\/(?:conv-purge|delete-request)$/;

/**
 * The domain of the homeserver on which a room lives. The room may be given as an invitation link with a token. A room
 * id without a domain belongs to this server.
 */
export const roomDomainOf = (roomId: unknown, ownDomain: string): string =>
  String(roomId ?? '')
    .split(':')[1]
    ?.split('~')[0] || ownDomain;

/**
 * Which of this server's domains signs a request: that of `as`, or else of the user or room in the body. Receivers
 * check that they belong together. `as` is a user or a domain.
 */
export const createActingDomain =
  ({ domain, domainOf, isOurDomain }: DomainRules) =>
  (body: Readonly<Fields>, as?: string): string => {
    const roomId = body.roomId ?? fieldsOf(body.ev).roomId ?? fieldsOf(body.room).id;
    const users = [as, body.from, body.me, body.owner, body.user].map(domainOf);
    const acting = [as, ...users, roomDomainOf(roomId, domain)].find(isOurDomain);
    return (acting ?? domain).toLowerCase();
  };

interface BindingNeeds {
  rules: DomainRules & Pick<Rules, 'clientIp' | 'isUserOf'>;
  limited: CallerLimit;
  /** Asks the named homeserver whether it really sent a request. */
  ask: FederationGet;
}

export function createBinding({ rules, limited, ask }: BindingNeeds) {
  /** The homeserver that an unsigned request names as its sender. Null unless that homeserver confirms the request. */
  async function confirmedBySender(
    request: IncomingMessage,
    path: string,
    body: Fields,
  ): Promise<string | null> {
    const origin = String(request.headers['x-tarvesk-origin'] ?? '')
      .trim()
      .toLowerCase();
    const id = body._vid;
    if (!id || !origin || rules.isOurDomain(origin)) return null;
    const sender = body.from || body.requester;
    if (sender && !rules.isUserOf(sender, origin)) return null;
    // Strangers can name any homeserver in an unsigned request, and asking a new one takes up to ten connections. So
    // these questions are limited.
    const answer = await limited(rules.clientIp(request), () =>
      ask(origin, VERIFY + encodeURIComponent(String(id)), CONFIRM_TIMEOUT_MS),
    );
    if (!answer || !isSuccess(answer.status)) return null;
    const sent = fieldsOf(answer.data);
    return sent.ok === true && sent.path === path && sent.hash === fedHash(body) ? origin : null;
  }

  return {
    /**
     * Whether the homeserver `origin` may speak for this user or this room, because they live there. An unsigned
     * request, with an `origin` of null, passes.
     */
    fedFromOk: (origin: string | null, from: unknown, roomId?: unknown): boolean =>
      origin === null ||
      rules.isUserOf(from, origin) ||
      (Boolean(roomId) && roomDomainOf(roomId, rules.domain) === origin),
    /**
     * The homeserver from which a request to delete something comes. Its signature proves that, or its answer when it
     * is asked back. Null without a proof.
     */
    async fedVerified(
      request: IncomingMessage,
      path: string,
      origin: string | null,
      body: Fields,
    ): Promise<string | null> {
      if (NEEDS_SENDER.test(path) && !(typeof body.from === 'string' && rules.domainOf(body.from)))
        return null;
      if (origin === null) return confirmedBySender(request, path, body);
      const sender = body.from || body.requester;
      return !sender || rules.isUserOf(sender, origin) ? origin : null;
    },
  };
}
