/** The homeservers that have announced themselves, so that others find them without any configuration. */
import { BoundedMap } from '@tarvesk/basics';
import { isServerRecord, type ServerRecord, verifyServerRecord } from '@tarvesk/network';
import { RecordBook, type RecordBookOptions } from './record-book.ts';

export interface DirectoryOptions extends RecordBookOptions {
  /** Asks a domain itself for its key. None in a network of private addresses, where a domain has no document to read. */
  keyShownBy?: ((domain: string) => Promise<string | undefined>) | undefined;
  /** The same over plain HTTP, which others on the way can forge. */
  keyOverHttp?: ((domain: string) => Promise<string | undefined>) | undefined;
}

const MAX_SERVERS = 50_000;
const KEY_MS = 3_600_000;
/** Whoever could not be asked may be back soon. */
const SILENT_MS = 60_000;
/** Strangers decide which domains are asked. */
const ASKED_AT_ONCE = 50;

export class Directory extends RecordBook<ServerRecord> {
  /** Domains that were announced under several keys. */
  readonly #disputed: BoundedMap<string, true>;
  readonly #shown = new BoundedMap<string, string | undefined>({ max: MAX_SERVERS, ttlMs: KEY_MS });
  readonly #keyShownBy: DirectoryOptions['keyShownBy'];
  readonly #keyOverHttp: DirectoryOptions['keyOverHttp'];
  #asking = 0;

  constructor({ keyShownBy, keyOverHttp, ...options }: DirectoryOptions) {
    const disputed = new BoundedMap<string, true>({ max: MAX_SERVERS });
    super(
      {
        idOf: ({ domain }) => domain,
        isRecord: isServerRecord,
        verify: verifyServerRecord,
        // A domain keeps the key under which it first came, until it shows another one itself.
        mayFollow: (held, next) => {
          if (held.keys.ed === next.keys.ed) return true;
          disputed.set(held.domain, true);
          void this.#settle(next);
          return false;
        },
        max: MAX_SERVERS,
      },
      options,
    );
    this.#disputed = disputed;
    this.#keyShownBy = keyShownBy;
    this.#keyOverHttp = keyOverHttp;
  }

  /**
   * The key that the domain itself confirms. Anybody may announce any domain: only where none can be asked does an
   * announcement count, and only while nobody contradicts it.
   */
  keyOf = async (domain: string): Promise<string | undefined> => {
    if (!this.#keyShownBy) return this.#undisputed(domain);
    if (this.#shown.has(domain) || this.#asking >= ASKED_AT_ONCE) return this.#shown.get(domain);
    this.#asking++;
    const key = await this.#ask(domain, this.#keyShownBy).finally(() => this.#asking--);
    this.#shown.set(domain, key, key === undefined ? SILENT_MS : KEY_MS);
    return key;
  };

  #undisputed = (domain: string): string | undefined =>
    this.#disputed.has(domain) ? undefined : this.get(domain)?.keys.ed;

  /** A domain without HTTPS confirms what was announced for it, and no more. */
  async #ask(
    domain: string,
    keyShownBy: (domain: string) => Promise<string | undefined>,
  ): Promise<string | undefined> {
    const shown = await keyShownBy(domain);
    const announced = this.#undisputed(domain);
    if (shown !== undefined || announced === undefined) return shown;
    return (await this.#keyOverHttp?.(domain)) === announced ? announced : undefined;
  }

  /** The first to come may have been a squatter. */
  async #settle(next: ServerRecord): Promise<void> {
    if (!this.#keyShownBy || (await this.keyOf(next.domain)) !== next.keys.ed) return;
    this.forget(next.domain);
    this.upsert(next);
  }
}
