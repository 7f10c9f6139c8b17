/**
 * Sends requests to nodes and homeservers whose addresses come from strangers. Size and time are limited. Private
 * addresses are asked only if the operator's own settings have such addresses.
 */
import { AppError, BoundedMap, MINUTE_MS } from '@tarvesk/basics';
import { isLocalName } from '../addresses/host-lookup.ts';
import { isOwnUrl } from '../addresses/loopback.ts';
import type { HttpClient, HttpReply, HttpRequest } from './client.ts';
import { isPrivateLiteral } from './connections.ts';
import { parseOutsideJson } from './outside-json.ts';

/** The largest answers, in bytes, that are taken from a node. */
export const PEER_ANSWER = {
  health: 64 * 1024,
  list: 4 * 1024 * 1024,
  blob: 16 * 1024 * 1024 + 4096,
} as const;

export interface PeerRequest
  extends Pick<HttpRequest, 'method' | 'headers' | 'body' | 'timeoutMs' | 'idleMs' | 'maxBytes'> {
  /** Scheme, host and port. */
  endpoint: string;
  /** Path and query. */
  path: string;
}

export type PeerClient = Pick<WatchfulClient, 'ask' | 'askJson'>;
export type WatchfulClient = ReturnType<typeof createPeerClient>;

const MAX_ENDPOINTS = 10_000;
/**
 * How long a program counts as silent after a time-out. Others are asked first, since each new try may take its whole
 * time limit.
 */
const HANGS_MS = 5 * MINUTE_MS;

export interface PeerClientOptions {
  http: Pick<HttpClient, 'request'>;
  /** The addresses that the operator has set himself. They may be private. */
  named?: () => Iterable<string>;
  /** This program's own address, if the operator has set one. */
  ownUrl?: string | undefined;
  /** How long `isSilent` is true after a time-out. */
  hangsMs?: number;
  now?: () => number;
}

/** Whether the URL names a private address or a local name. A public name may lead to a private address all the same. */
export function isLocalUrl(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const url = new URL(text);
  // An IPv6 address has no dot, and would pass for a local name.
  return isPrivateLiteral(url) || (!url.hostname.startsWith('[') && isLocalName(url.hostname));
}

/**
 * Which private addresses strangers may name: all, if the operator has set one in a private network. Only those on this
 * machine, if he has set such addresses and this program's own is not public. Otherwise none.
 */
export function privateReach(
  ownUrl: string | undefined,
  named: readonly string[],
): 'none' | 'machine' | 'all' {
  const known = [ownUrl ?? '', ...named].filter(isLocalUrl);
  if (known.some((url) => !isOwnUrl(url))) return 'all';
  return known.length > 0 && (!ownUrl || isOwnUrl(ownUrl)) ? 'machine' : 'none';
}

export function createPeerClient({ http, named = () => [], ownUrl, ...times }: PeerClientOptions) {
  const { hangsMs = HANGS_MS, now = Date.now } = times;
  const heard = new BoundedMap<string, number>({ max: MAX_ENDPOINTS, now });
  const silent = new BoundedMap<string, 'hangs' | 'fails'>({ max: MAX_ENDPOINTS, now });

  async function watched<T>(endpoint: string, exchange: Promise<T>): Promise<T> {
    try {
      const answer = await exchange;
      heard.set(endpoint, now());
      return answer;
    } catch (error) {
      if (error instanceof AppError && error.code === 'TIMEOUT') silent.set(endpoint, 'hangs', hangsMs);
      else silent.set(endpoint, 'fails', MINUTE_MS);
      throw error;
    }
  }

  function mayBePrivate(endpoint: string): boolean {
    const set = [...named()];
    const reach = privateReach(ownUrl, set);
    return set.includes(endpoint) || reach === 'all' || (reach === 'machine' && isOwnUrl(endpoint));
  }

  const send = ({ endpoint, path, ...request }: PeerRequest): Promise<HttpReply> =>
    http.request({ ...request, url: endpoint + path, allowPrivate: mayBePrivate(endpoint) });

  async function readJson(request: PeerRequest): Promise<unknown> {
    const { body } = await send(request);
    try {
      return parseOutsideJson(body, 'Слишком сложный ответ сервера');
    } catch (cause) {
      throw cause instanceof AppError
        ? cause
        : new AppError('Ответ сервера не JSON', { code: 'NOT_JSON', cause });
    }
  }

  return {
    /** Sends a request and returns the reply, whatever its status. */
    ask: (request: PeerRequest) => watched(request.endpoint, send(request)),
    /** Sends a request and reads the reply as JSON, whatever its status. Throws when it is not JSON. */
    askJson: (request: PeerRequest) => watched(request.endpoint, readJson(request)),
    /** When the program at this address last answered; 0 if it never did. */
    heardAt: (endpoint: string): number => heard.get(endpoint) ?? 0,
    /**
     * Whether a request to this address has failed lately, so that others are asked first. An answer doesn't end that.
     */
    isSilent: (endpoint: string): boolean => silent.has(endpoint),
    /** Whether the last request that failed at this address ended with an error, not with a time-out. */
    isDown: (endpoint: string): boolean => silent.get(endpoint) === 'fails',
  };
}
