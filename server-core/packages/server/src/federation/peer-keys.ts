/**
 * Learns the long-term keys of other homeservers and remembers them. A key that came over TLS is replaced only by one
 * that came over TLS.
 */
import { errorMessage, HOUR_MS, joinedByName, MINUTE_MS } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import { isSuccess } from '@tarvesk/platform';
import { DISCOVERY_PATH, type Fields, fieldsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { DeadDrops, PublicKeys } from '../deaddrop-fed/index.ts';
import type { Rules } from '../rules.ts';
import type { Store } from '../store/index.ts';
import type { CallerLimit } from './caller-limit.ts';
import type { PeerAddress } from './peer-address.ts';
import { peerNotes } from './peer-notes.ts';

/**
 * A homeserver that could not be asked for its key is asked again after so long. Until then all that it sends is
 * refused.
 */
const FAILURE_MS = 5000;

interface ServerDocument {
  names: unknown[];
  keys: Readonly<Fields>;
  secure: boolean;
  mark: '' | typeof NO_MAILBOX;
}

/** The keys that a homeserver has shown. They are written down only once they have proven right. */
interface Shown {
  ed: string;
  /** The signing key, followed by the one for sealing. Empty when the homeserver has named none for sealing. */
  pair: string;
  secure: boolean;
}

interface Known {
  ed: string | null;
  at: number;
  shown: Shown | null;
  /** Everything that was shown is written down. */
  isKept?: boolean;
}

interface PeerKeysNeeds {
  cfg: Pick<Config, 'deaddropKeys'>;
  rules: Pick<Rules, 'isOurDomain'>;
  store: Pick<Store, '_meta'>;
  peers: Pick<PeerAddress, 'resolveBaseUrl' | 'exchange'>;
  ownKeys: PublicKeys;
  limited: CallerLimit;
  /**
   * Tells under which keys the dead-drop network knows a domain. Anybody can announce any domain there, so it is
   * asked only about homeservers that have shown no key themselves.
   */
  directory?: DeadDrops['keysOf'];
  /** Remembers what the network has told of a domain. */
  keepTold?: DeadDrops['keep'];
  log?: (line: string) => void;
  now: () => number;
}

/**
 * Searches for keys have turns of their own. Else users who write to silent homeservers would keep new ones from
 * being believed.
 */
const ASKER = 'keys';
const KEY_DIGITS = 64;
/** Marks the keys of a homeserver that uses no dead drops, and would never fetch what is left for it there. */
const NO_MAILBOX = '-';

export function createPeerKeys(needs: PeerKeysNeeds) {
  const {
    cfg,
    rules,
    store,
    peers,
    ownKeys,
    limited,
    directory,
    keepTold = () => {},
    log = () => {},
    now,
  } = needs;
  const keys = peerNotes<Known>(HOUR_MS, now);
  const once = joinedByName<string | null>();

  async function readDocument(domain: string, timeoutMs: number): Promise<ServerDocument | null> {
    try {
      const secure = (await peers.resolveBaseUrl(domain, ASKER)).startsWith('https:');
      const { status, data } = await peers.exchange(domain, { path: DISCOVERY_PATH, timeoutMs });
      if (!isSuccess(status)) return null;
      const document = fieldsOf(data);
      const further = Array.isArray(document.domains) ? document.domains : [];
      const mark = document.deaddrop === false ? NO_MAILBOX : '';
      return { names: [document['m.server'], ...further], keys: fieldsOf(document.keys), secure, mark };
    } catch {
      return null;
    }
  }

  /** Asks a homeserver for its keys. Null when it shows none, or none that may replace the stored one. */
  async function look(origin: string): Promise<Shown | null> {
    const document = await readDocument(origin, 6000);
    const speaksForOrigin = document?.names.some((name) => String(name).toLowerCase() === origin);
    const { ed, x } = document?.keys ?? {};
    if (!document || !speaksForOrigin || !isHex64(ed)) return null;
    const stored = store._meta(`fedkey:${origin}`);
    // Over an unencrypted road somebody else may have answered. A key that came over TLS stays.
    if (!document.secure && stored && store._meta(`fedkey-tls:${origin}`) === stored) return null;
    return { ed, pair: isHex64(x) ? ed + x + document.mark : '', secure: document.secure };
  }

  function write(key: `${'fedkey:' | 'fedkey-tls:' | 'fedkey-pair:'}${string}`, value: string): void {
    if (store._meta(key) !== value) store._meta(key, value);
  }

  /** Writes a homeserver's keys down. Called after a signature has fitted them. */
  function keep(origin: string): void {
    try {
      const known = keys.get(origin);
      if (known?.isKept) return;
      if (known?.shown) writeShown(origin, known.shown);
      else if (!isVouchedFor(origin)) keepTold(origin);
      if (known) known.isKept = true;
    } catch {
      // A full disk must not keep requests from being checked. The next one tries again.
    }
  }

  function writeShown(origin: string, { ed, pair, secure }: Shown): void {
    if (secure) write(`fedkey-tls:${origin}`, ed);
    // The key for sealing is needed just when the homeserver can't be asked for it.
    if (pair) write(`fedkey-pair:${origin}`, pair);
    write(`fedkey:${origin}`, ed);
  }

  function keptPair(domain: string): PublicKeys | null {
    const pair = store._meta(`fedkey-pair:${domain}`) ?? '';
    const [ed, x] = [pair.slice(0, KEY_DIGITS), pair.slice(KEY_DIGITS, 2 * KEY_DIGITS)];
    if (!x || ed !== store._meta(`fedkey:${domain}`)) return null;
    // A homeserver that announces itself through the nodes uses them, whatever its document says.
    return pair.endsWith(NO_MAILBOX) && !directory?.(domain, ed) ? null : { ed, x };
  }

  function configuredPair(domain: string): PublicKeys | null {
    const { ed, x } = Object.hasOwn(cfg.deaddropKeys, domain) ? fieldsOf(cfg.deaddropKeys[domain]) : {};
    return isHex64(ed) && isHex64(x) ? { ed, x } : null;
  }

  /**
   * The key that the settings or the network name for a homeserver that never showed one. It is not remembered, so
   * that the homeserver's own word counts as soon as it comes.
   */
  function hearsay(origin: string): string | null {
    return configuredPair(origin)?.ed ?? directory?.(origin)?.ed ?? null;
  }

  async function remember(origin: string): Promise<string | null> {
    const shown = await look(origin);
    const own = shown?.ed ?? store._meta(`fedkey:${origin}`);
    const ed = own ?? hearsay(origin);
    if (ed && !shown && !isVouchedFor(origin))
      log(`[federation] ⚠ ключ ${origin} известен только из каталога сети`);
    keys.set(origin, { ed, at: now(), shown }, own ? HOUR_MS : FAILURE_MS);
    return ed;
  }

  async function find(origin: string, fresh: boolean, caller: string): Promise<string | null> {
    const known = keys.get(origin);
    if (known && (!fresh || now() - known.at < MINUTE_MS)) return known.ed ?? hearsay(origin);
    // An unsigned request can name any homeserver, and asking a new one takes up to ten connections.
    const ed = await once(origin, () => limited(caller, () => remember(origin)));
    return ed ?? known?.ed ?? store._meta(`fedkey:${origin}`);
  }

  /**
   * The key of a homeserver. `fresh` asks the homeserver again, at most once a minute. `caller` is the address whose
   * request needs the key. Anybody can name any domain, so for a caller nothing is written down before a signature
   * has fitted.
   */
  async function fedKeyOf(origin: string, fresh = false, caller = ''): Promise<string | null> {
    const ed = await find(origin, fresh, caller);
    if (!caller) keep(origin);
    return ed;
  }

  async function resolvePubkeys(domain: string): Promise<PublicKeys | null> {
    if (rules.isOurDomain(domain)) return ownKeys;
    const known = keptPair(domain) ?? configuredPair(domain);
    const asked = fedKeyOf(domain);
    if (known) {
      // The homeserver is asked all the same, at most once an hour: it may have new keys.
      asked.catch((error) => log(`[federation] ключ ${domain}: ${errorMessage(error)}`));
      return known;
    }
    await asked;
    return keptPair(domain) ?? directory?.(domain, store._meta(`fedkey:${domain}`)) ?? null;
  }

  const isVouchedFor = (domain: string): boolean =>
    store._meta(`fedkey:${domain}`) !== null || configuredPair(domain) !== null;

  return {
    fedKeyOf,
    keep,
    resolvePubkeys,
    /** False while only the network's records name a key of this domain. Then its owner may be a stranger. */
    isVouchedFor,
  };
}

export type PeerKeys = ReturnType<typeof createPeerKeys>;
