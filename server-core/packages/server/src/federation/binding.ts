/** Which homeserver may speak for whom: the one that signs for its users, and the one that is asked to believe it. */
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
/** Without a user in `from` these requests would act on the recipient's copies of every chat. */
const NEEDS_SENDER = /\/(?:conv-purge|delete-request)$/;

/** The home of a room, also of one named by a link with a join token. Without a domain a room belongs to this server. */
export const roomDomainOf = (roomId: unknown, ownDomain: string): string =>
  String(roomId ?? '')
    .split(':')[1]
    ?.split('~')[0] || ownDomain;

/** The served domain that a request speaks for: peers compare it with the user or the room it names. `as` may also be a domain. */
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
  /** Asks the named server whether it really sent a request. */
  ask: FederationGet;
}

export function createBinding({ rules, limited, ask }: BindingNeeds) {
  /** The server that the request names, if that one confirms it. */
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
    // An unsigned request names any server it likes, and asking a new one costs up to ten connections.
    const answer = await limited(rules.clientIp(request), () =>
      ask(origin, VERIFY + encodeURIComponent(String(id)), CONFIRM_TIMEOUT_MS),
    );
    if (!answer || !isSuccess(answer.status)) return null;
    const sent = fieldsOf(answer.data);
    return sent.ok === true && sent.path === path && sent.hash === fedHash(body) ? origin : null;
  }

  return {
    /** Whether the verified origin may speak for this user, or relays for the room it is home to. */
    fedFromOk: (origin: string | null, from: unknown, roomId?: unknown): boolean =>
      origin === null ||
      rules.isUserOf(from, origin) ||
      (Boolean(roomId) && roomDomainOf(roomId, rules.domain) === origin),
    /** The server of `from`, if a destructive request really comes from it: by its signature, else by asking back. */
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
