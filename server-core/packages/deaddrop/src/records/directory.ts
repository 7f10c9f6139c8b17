/** The homeservers that have announced themselves, so that others find them without any configuration. */
import { BoundedMap } from '@tarvesk/basics';
import { isServerRecord, type ServerRecord, verifyServerRecord } from '@tarvesk/network';
import { RecordBook, type RecordBookOptions } from './record-book.ts';

export interface DirectoryOptions extends RecordBookOptions {
  /** Asks the homeserver at a domain for its key. Absent in a private network, where domains can't be asked. */
  keyShownBy?: ((domain: string) => Promise<string | undefined>) | undefined;
  /** Asks a homeserver for its key over plain HTTP, where anybody on the way can forge the answer. */
  keyOverHttp?: ((domain: string) => Promise<string | undefined>) | undefined;
}

const MAX_SERVERS = 50_000;
const KEY_MS = 3_600_000;
/** How long until a homeserver that didn't answer is asked again. */
const SILENT_MS = 60_000;
/** The most domains that are asked at a time, since strangers can announce any number of them. */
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
        // A domain keeps the key with which it was first announced, until the homeserver there shows another one.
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
   * The key that the homeserver at a domain shows, since anybody can announce any domain. In a private network no
   * domain can be asked, and the announced key counts while nobody announces another one.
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

  /**
   * Asks the domain for its key. An answer without HTTPS may be forged, so it counts only if it confirms the announced
   * key.
   */
  async #ask(
    domain: string,
    keyShownBy: (domain: string) => Promise<string | undefined>,
  ): Promise<string | undefined> {
    const shown = await keyShownBy(domain);
    const announced = this.#undisputed(domain);
    if (shown !== undefined || announced === undefined) return shown;
    return (await this.#keyOverHttp?.(domain)) === announced ? announced : undefined;
  }

  /** Replaces a domain's record if the domain shows the new key. A stranger may have announced the domain first. */
  async #settle(next: ServerRecord): Promise<void> {
    if (!this.#keyShownBy || (await this.keyOf(next.domain)) !== next.keys.ed) return;
    this.forget(next.domain);
    this.upsert(next);
  }
}
