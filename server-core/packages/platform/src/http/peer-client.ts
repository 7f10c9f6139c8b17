/**
 * Talks to programs whose addresses strangers have announced: bounded in bytes and time, without redirects, and not to
 * this machine or the networks around it.
 */
import { AppError, BoundedMap, MINUTE_MS } from '@tarvesk/basics';
import { isLocalName } from '../addresses/host-lookup.ts';
import { isOwnUrl } from '../addresses/loopback.ts';
import type { HttpClient, HttpReply, HttpRequest } from './client.ts';
import { isPrivateLiteral } from './connections.ts';
import { parseOutsideJson } from './outside-json.ts';

/** What the usual answers of a node may measure. */
export const PEER_ANSWER = {
  health: 64 * 1024,
  list: 4 * 1024 * 1024,
  blob: 16 * 1024 * 1024 + 4096,
} as const;

export interface PeerRequest
  extends Pick<HttpRequest, 'method' | 'headers' | 'body' | 'timeoutMs' | 'idleMs' | 'maxBytes'> {
  /** Scheme, host and port. */
  endpoint: string;
  /** With its query, if it has one. */
  path: string;
}

export type PeerClient = Pick<WatchfulClient, 'ask' | 'askJson'>;
export type WatchfulClient = ReturnType<typeof createPeerClient>;

const MAX_ENDPOINTS = 10_000;
/** Each time costs whoever asks next as long as he is ready to wait. */
const HANGS_MS = 5 * MINUTE_MS;

export interface PeerClientOptions {
  http: Pick<HttpClient, 'request'>;
  /** Addresses that the operator has set himself: each may be private. */
  named?: () => Iterable<string>;
  /** The own address, if the operator has set one. */
  ownUrl?: string | undefined;
  /** How long others are better asked first after a time-out. */
  hangsMs?: number;
  now?: () => number;
}

/** By its text alone: a name of the public internet may still lead to a private address. */
export function isLocalUrl(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const url = new URL(text);
  // An IPv6 address has no dot, but is no name either.
  return isPrivateLiteral(url) || (!url.hostname.startsWith('[') && isLocalName(url.hostname));
}

/**
 * Where strangers of a network may have private addresses, judged by those that the operator has set. A program on this
 * machine says nothing about the networks around it, nor about the others' when the own address is a public one.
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
    /** Gives the reply whatever its status. */
    ask: (request: PeerRequest) => watched(request.endpoint, send(request)),
    /** Reads the reply as JSON, whatever its status; fails when it is none. */
    askJson: (request: PeerRequest) => watched(request.endpoint, readJson(request)),
    /** When it last answered anything; 0 when it never did. */
    heardAt: (endpoint: string): number => heard.get(endpoint) ?? 0,
    /** Whether others are better asked first. An answer doesn't end it: some hang now and then. */
    isSilent: (endpoint: string): boolean => silent.has(endpoint),
    /** The same, without those that are only slow. */
    isDown: (endpoint: string): boolean => silent.get(endpoint) === 'fails',
  };
}
