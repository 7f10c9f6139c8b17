/** The long-term keys of other homeservers: learned from them, remembered, and never taken over a weaker road. */
import { BoundedMap, isSuccess } from '@tarvesk/platform';
import { DISCOVERY_PATH, type Fields, fieldsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { Rules } from '../rules.ts';
import type { Store } from '../store/index.ts';
import type { CallerLimit } from './caller-limit.ts';
import type { PeerAddress } from './peer-address.ts';
import type { Federation } from './types.ts';

const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;
/** A server that could not be asked may be back at once, and until then all that it sends is refused. */
const FAILURE_MS = 5000;
const MAX_PEERS = 10_000;

interface ServerDocument {
  names: unknown[];
  keys: Readonly<Fields>;
  secure: boolean;
}

interface PeerKeysNeeds {
  cfg: Pick<Config, 'deaddropKeys'>;
  rules: Pick<Rules, 'isOurDomain'>;
  store: Pick<Store, '_meta'>;
  peers: Pick<PeerAddress, 'resolveBaseUrl' | 'exchange'>;
  ownKeys: { ed: string; x: string };
  limited: CallerLimit;
  now: () => number;
}

export interface PeerKeys extends Pick<Federation, 'resolvePubkeys'> {
  /** `fresh` asks the peer again, at most once a minute; `caller` is the address that made us ask. */
  fedKeyOf(origin: string, fresh?: boolean, caller?: string): Promise<string | null>;
}

const isKey = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

export function createPeerKeys({ cfg, rules, store, peers, ownKeys, limited, now }: PeerKeysNeeds): PeerKeys {
  const keys = new BoundedMap<string, { ed: string | null; at: number }>({
    max: MAX_PEERS,
    ttlMs: HOUR_MS,
    now,
  });
  const pairs = new BoundedMap<string, { ed: string; x: string }>({ max: MAX_PEERS, ttlMs: HOUR_MS, now });
  const lookups = new Map<string, Promise<string | null>>();

  async function readDocument(domain: string, timeoutMs: number): Promise<ServerDocument | null> {
    try {
      const secure = (await peers.resolveBaseUrl(domain)).startsWith('https:');
      const { status, data } = await peers.exchange(domain, { path: DISCOVERY_PATH, timeoutMs });
      if (!isSuccess(status)) return null;
      const document = fieldsOf(data);
      const further = Array.isArray(document.domains) ? document.domains : [];
      return { names: [document['m.server'], ...further], keys: fieldsOf(document.keys), secure };
    } catch {
      return null;
    }
  }

  async function learn(origin: string): Promise<string | null> {
    const stored = store._meta(`fedkey:${origin}`);
    const document = await readDocument(origin, 6000);
    const speaksForOrigin = document?.names.some((name) => String(name).toLowerCase() === origin);
    const offered = speaksForOrigin ? document?.keys.ed : undefined;
    if (!document || !isKey(offered)) return stored;
    if (document.secure) store._meta(`fedkey-tls:${origin}`, offered);
    // Whoever sits on an unencrypted road could otherwise take over a peer that was known securely.
    else if (stored && stored !== offered && store._meta(`fedkey-tls:${origin}`) === stored) return stored;
    return offered;
  }

  async function remember(origin: string): Promise<string | null> {
    const ed = await learn(origin);
    keys.set(origin, { ed, at: now() }, ed ? HOUR_MS : FAILURE_MS);
    if (ed && ed !== store._meta(`fedkey:${origin}`)) store._meta(`fedkey:${origin}`, ed);
    return ed;
  }

  async function fedKeyOf(origin: string, fresh = false, caller = ''): Promise<string | null> {
    const known = keys.get(origin);
    if (known && (!fresh || now() - known.at < MINUTE_MS)) return known.ed;
    const running = lookups.get(origin);
    if (running) return running;
    // An unsigned request names any origin it likes, and each new name costs up to ten connections.
    const lookup = limited(caller, () => remember(origin)).finally(() => lookups.delete(origin));
    lookups.set(origin, lookup);
    return (await lookup) ?? known?.ed ?? store._meta(`fedkey:${origin}`);
  }

  async function resolvePubkeys(domain: string): Promise<{ ed: string; x: string } | null> {
    if (rules.isOurDomain(domain)) return ownKeys;
    const known = pairs.get(domain);
    if (known) return known;
    const document = await readDocument(domain, 4000);
    const configured = Object.hasOwn(cfg.deaddropKeys, domain) ? fieldsOf(cfg.deaddropKeys[domain]) : {};
    for (const { ed, x } of [document?.keys ?? {}, configured]) {
      if (!isKey(ed) || !isKey(x)) continue;
      pairs.set(domain, { ed, x });
      return { ed, x };
    }
    return null;
  }

  return { fedKeyOf, resolvePubkeys };
}
