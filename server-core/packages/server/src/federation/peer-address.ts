/** Where another homeserver is reached. A domain comes from a user id, so only public addresses are tried. */
import { lookup as systemLookup } from 'node:dns/promises';
import {
  AppError,
  BoundedMap,
  type HostLookup,
  type HttpClient,
  type HttpStream,
  isPublicAddress,
  isSuccess,
} from '@tarvesk/platform';
import { parseJson } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { PeerAnswer } from './types.ts';

const DEFAULT_PORTS = [443, 8801, 80, 993, 995, 587, 465, 143, 110, 25];
const PROBE = '/_tarvesk/client/v1/config';
const PROBE_TIMEOUT_MS = 3000;
const ANSWER_BYTES = 25 * 1024 * 1024;
const MAX_PEERS = 10_000;

interface PeerRequest {
  method?: 'GET' | 'POST';
  /** With its query. */
  path: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  timeoutMs: number;
}

export interface PeerAddress {
  readonly fedPorts: readonly number[];
  fedHostOk(domain: string): Promise<boolean>;
  resolveBaseUrl(domain: string): Promise<string>;
  /** Looks for the peer anew when it no longer answers where it was; false when it answers nowhere. */
  isUp(domain: string): Promise<boolean>;
  /** One exchange with the homeserver of `domain`. Throws when no whole answer came. */
  exchange(domain: string, request: PeerRequest): Promise<PeerAnswer>;
  /** The reply to a GET for a large file, from its headers on. */
  open(domain: string, request: Pick<PeerRequest, 'path' | 'timeoutMs'>): Promise<HttpStream>;
}

interface PeerAddressNeeds {
  cfg: Pick<Config, 'resolver' | 'ports' | 'federationAllowPrivate'>;
  http: Pick<HttpClient, 'request' | 'open'>;
  lookup?: HostLookup;
  now: () => number;
}

export function createPeerAddress({
  cfg,
  http,
  lookup = (host) => systemLookup(host, { all: true }),
  now,
}: PeerAddressNeeds): PeerAddress {
  const hostVerdicts = new BoundedMap<string, boolean>({ max: MAX_PEERS, ttlMs: 10 * 60_000, now });
  const bases = new BoundedMap<string, string>({ max: MAX_PEERS, ttlMs: 5 * 60_000, now });
  const searches = new Map<string, Promise<string>>();
  const fedPorts = cfg.ports?.length ? [...new Set([443, ...cfg.ports])] : DEFAULT_PORTS;

  const configuredBase = (domain: string): string | undefined =>
    Object.hasOwn(cfg.resolver, domain) ? cfg.resolver[domain]?.replace(/\/+$/, '') : undefined;

  /** The administrator named this address, or opened the private network as a whole. */
  const allowPrivate = (domain: string): boolean =>
    cfg.federationAllowPrivate === true || configuredBase(domain) !== undefined;

  async function fedHostOk(domain: string): Promise<boolean> {
    if (cfg.federationAllowPrivate === true) return true;
    const host = domain.replace(/:\d+$/, '').toLowerCase();
    if (!/^[a-z0-9.-]{1,253}$/.test(host) || /(?:^|\.)localhost$|\.local$|\.internal$/.test(host))
      return false;
    let verdict = hostVerdicts.get(host);
    if (verdict === undefined) {
      const addresses = await lookup(host).catch(() => []);
      verdict = addresses.length > 0 && addresses.every(({ address }) => isPublicAddress(address));
      hostVerdicts.set(host, verdict);
    }
    return verdict;
  }

  async function answers(domain: string, base: string): Promise<boolean> {
    try {
      const { status } = await http.request({
        url: base + PROBE,
        timeoutMs: PROBE_TIMEOUT_MS,
        maxBytes: ANSWER_BYTES,
        allowPrivate: allowPrivate(domain),
      });
      return isSuccess(status);
    } catch {
      return false;
    }
  }

  /** The first port in order that works, not the first to answer: all servers must settle on the same one. */
  async function search(domain: string): Promise<string> {
    const candidates = fedPorts.map((port) => `${port === 443 ? 'https' : 'http'}://${domain}:${port}`);
    const found = await Promise.all(candidates.map((base) => answers(domain, base)));
    const base = candidates[found.indexOf(true)] ?? `https://${domain}`;
    bases.set(domain, base);
    return base;
  }

  async function resolveBaseUrl(domain: string): Promise<string> {
    const configured = configuredBase(domain);
    if (configured !== undefined) return configured;
    if (!(await fedHostOk(domain))) throw new AppError('Недопустимый адрес сервера');
    if (/:\d+$/.test(domain)) return `https://${domain}`;
    const known = bases.get(domain);
    if (known !== undefined) return known;
    let running = searches.get(domain);
    if (!running) {
      running = search(domain).finally(() => searches.delete(domain));
      searches.set(domain, running);
    }
    return running;
  }

  async function isUp(domain: string): Promise<boolean> {
    const base = await resolveBaseUrl(domain);
    if (await answers(domain, base)) return true;
    if (!bases.delete(domain)) return false;
    return answers(domain, await resolveBaseUrl(domain));
  }

  async function exchange(domain: string, { path, ...request }: PeerRequest): Promise<PeerAnswer> {
    const { status, body } = await http.request({
      ...request,
      url: (await resolveBaseUrl(domain)) + path,
      maxBytes: ANSWER_BYTES,
      allowPrivate: allowPrivate(domain),
    });
    return { status, data: parseJson(body.toString('utf8')) };
  }

  const open: PeerAddress['open'] = async (domain, { path, timeoutMs }) =>
    http.open({
      url: (await resolveBaseUrl(domain)) + path,
      timeoutMs,
      allowPrivate: allowPrivate(domain),
    });

  return { fedPorts, fedHostOk, resolveBaseUrl, isUp, exchange, open };
}
