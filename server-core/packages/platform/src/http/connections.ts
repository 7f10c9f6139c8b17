/** The connections of the HTTP client, and the addresses that they may lead to. */
import type { Agent } from 'node:http';
import https from 'node:https';
import { isIP, type LookupFunction, setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { ADDRESS_TRY_MS, AppError } from '@tarvesk/basics';
import type { HostLookup } from '../addresses/host-lookup.ts';
import { isPublicAddress } from '../addresses/public.ts';
import { nodeHttp as http } from './node-http.ts';

const IDLE_SOCKET_MS = 30_000;

// How long a connection tries one of a host's addresses before the next. The setting holds for `fetch` and WebSockets
// too.
setDefaultAutoSelectFamilyAttemptTimeout(ADDRESS_TRY_MS);

export const privateAddress = () => new AppError('Недопустимый адрес сервера', { code: 'PRIVATE_ADDRESS' });

export interface Agents {
  'http:': Agent;
  'https:': https.Agent;
}

export function agents(lookup: HostLookup, allowPrivate: boolean): Agents {
  // An idle connection doesn't keep the process alive, and is closed here before the server closes it.
  const options = {
    keepAlive: true,
    timeout: IDLE_SOCKET_MS,
    lookup: connectionLookup(lookup, allowPrivate),
  };
  return { 'http:': new http.Agent(options), 'https:': new https.Agent(options) };
}

/**
 * Checks a host's addresses in the same look-up that the connection uses. A second look-up might give other addresses.
 */
function connectionLookup(lookup: HostLookup, allowPrivate: boolean): LookupFunction {
  return (host, { all }, done) => {
    lookup(host).then(
      (addresses) => {
        const [first] = addresses;
        if (!first) return done(new AppError('Адрес сервера не найден', { code: 'ENOTFOUND' }), []);
        if (!allowPrivate && !addresses.every(({ address }) => isPublicAddress(address))) {
          return done(privateAddress(), []);
        }
        if (all) done(null, addresses);
        else done(null, first.address, first.family);
      },
      (error) => done(error, []),
    );
  };
}

/**
 * Whether the host in a URL is a private IP address. Such a host is never looked up, so the look-up can't refuse it.
 */
export function isPrivateLiteral(url: URL): boolean {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  return isIP(host) !== 0 && !isPublicAddress(host);
}
