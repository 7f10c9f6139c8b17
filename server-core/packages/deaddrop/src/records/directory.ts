/** The homeservers that have announced themselves, so that others find them without any configuration. */
import { BoundedMap } from '@tarvesk/basics';
import { type ServerRecord, verifyServerRecord } from '@tarvesk/network';
import { RecordBook, type RecordBookOptions } from './record-book.ts';

const MAX_SERVERS = 50_000;

export class Directory extends RecordBook<ServerRecord> {
  readonly #disputed: BoundedMap<string, true>;

  constructor(options: RecordBookOptions) {
    const disputed = new BoundedMap<string, true>({ max: MAX_SERVERS });
    super(
      {
        idOf: ({ domain }) => domain,
        verify: verifyServerRecord,
        // A domain keeps the key under which it first came.
        mayFollow(held, next) {
          const isSame = held.keys.ed === next.keys.ed;
          if (!isSame) disputed.set(held.domain, true);
          return isSame;
        },
        max: MAX_SERVERS,
      },
      options,
    );
    this.#disputed = disputed;
  }

  /** The key under which alone the domain was announced. It proves nothing: anybody may announce any domain. */
  undisputedKey = (domain: string): string | undefined =>
    this.#disputed.has(domain) ? undefined : this.get(domain)?.keys.ed;
}
