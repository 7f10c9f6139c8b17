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

/** How soon a homeserver that did not answer is asked for its key again. Until then all its requests are refused. */
const FAILURE_MS = 5000;

interface ServerDocument {
  names: unknown[];
  keys: Readonly<Fields>;
  secure: boolean;
  mark: '' | typeof NO_MAILBOX;
}

/** The keys that a homeserver has shown. They are saved only once they have proven right. */
interface Shown {
  ed: string;
  /**
   * The signing key, followed by the key with which packets are sealed. Empty when the homeserver has shown no key for
   * packets.
   */
  pair: string;
  secure: boolean;
}

interface Known {
  ed: string | null;
  at: number;
  shown: Shown | null;
  /** True once the keys are saved. */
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
   * Finds the keys of a domain in records on dead-drop nodes. Anybody can write a record for any domain, so these keys
   * count only for homeservers that have shown none themselves.
   */
  directory?: DeadDrops['keysOf'];
  /** Saves the keys that records on dead-drop nodes name for a domain. */
  keepTold?: DeadDrops['keep'];
  log?: (line: string) => void;
  now: () => number;
}

/**
 * Searches for keys have turns of their own. Otherwise they would wait behind those of users who write to silent
 * homeservers, and new homeservers would be refused for that long.
 */
const ASKER = 'keys';
const KEY_DIGITS = 64;
/**
 * A mark on the saved keys of a homeserver that doesn't use dead-drop nodes. It would never fetch a packet from there.
 */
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

  /** Asks a homeserver for its keys. Null when it shows none, or none that may replace the saved one. */
  async function look(origin: string): Promise<Shown | null> {
    const document = await readDocument(origin, 6000);
    const speaksForOrigin = document?.names.some((name) => String(name).toLowerCase() === origin);
    const { ed, x } = document?.keys ?? {};
    if (!document || !speaksForOrigin || !isHex64(ed)) return null;
    const stored = store._meta(`fedkey:${origin}`);
    // Without TLS somebody else may have answered in the homeserver's place. So a key that came over TLS is not
    // replaced.
    if (!document.secure && stored && store._meta(`fedkey-tls:${origin}`) === stored) return null;
    return { ed, pair: isHex64(x) ? ed + x + document.mark : '', secure: document.secure };
  }

  function write(key: `${'fedkey:' | 'fedkey-tls:' | 'fedkey-pair:'}${string}`, value: string): void {
    if (store._meta(key) !== value) store._meta(key, value);
  }

  /**
   * Saves a homeserver's keys. If a request from outside has named the homeserver, this is called only after its
   * signature has fitted them.
   */
  function keep(origin: string): void {
    try {
      const known = keys.get(origin);
      if (known?.isKept) return;
      if (known?.shown) writeShown(origin, known.shown);
      else if (!isVouchedFor(origin)) keepTold(origin);
      if (known) known.isKept = true;
    } catch {
      // On a full disk the keys can't be saved, but requests must still be checked. The next request tries again.
    }
  }

  function writeShown(origin: string, { ed, pair, secure }: Shown): void {
    if (secure) write(`fedkey-tls:${origin}`, ed);
    // The key for sealing packets is saved, since it is needed just when the homeserver can't be asked for it.
    if (pair) write(`fedkey-pair:${origin}`, pair);
    write(`fedkey:${origin}`, ed);
  }

  function keptPair(domain: string): PublicKeys | null {
    const pair = store._meta(`fedkey-pair:${domain}`) ?? '';
    const [ed, x] = [pair.slice(0, KEY_DIGITS), pair.slice(KEY_DIGITS, 2 * KEY_DIGITS)];
    if (!x || ed !== store._meta(`fedkey:${domain}`)) return null;
    // A homeserver with a record on dead-drop nodes uses them, even if its own document says that it doesn't.
    return pair.endsWith(NO_MAILBOX) && !directory?.(domain, ed) ? null : { ed, x };
  }

  function configuredPair(domain: string): PublicKeys | null {
    const { ed, x } = Object.hasOwn(cfg.deaddropKeys, domain) ? fieldsOf(cfg.deaddropKeys[domain]) : {};
    return isHex64(ed) && isHex64(x) ? { ed, x } : null;
  }

  /**
   * The signing key of a homeserver that has never shown one: the settings or records on dead-drop nodes name it. It is
   * not saved, so that the homeserver's own key counts as soon as it is shown.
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
    // A request can name any homeserver as its sender, and asking a new one takes up to ten connections. So these
    // questions are limited.
    const ed = await once(origin, () => limited(caller, () => remember(origin)));
    return ed ?? known?.ed ?? store._meta(`fedkey:${origin}`);
  }

  /**
   * The signing key of a homeserver. `fresh` asks for it again, at most once a minute. If a request from the address
   * `caller` needs the key, the key is saved only once the request's signature has fitted.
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
      // The saved keys are used at once. The homeserver is still asked, at most once an hour, since it may have new
      // ones.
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
    /**
     * Whether the homeserver's key is known from a better source than records on dead-drop nodes. Those may be a
     * stranger's.
     */
    isVouchedFor,
  };
}

export type PeerKeys = ReturnType<typeof createPeerKeys>;
