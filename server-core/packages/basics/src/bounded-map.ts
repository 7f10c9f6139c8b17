/** A map for keys that come from outside: it has a hard size limit, and entries may expire. */

interface Entry<V> {
  value: V;
  ttlMs: number;
  until: number;
}

/** Whether an entry still counts. Entries from before the clock was set back don't, since they would stay for too long. */
const isLive = ({ ttlMs, until }: Entry<unknown>, now: number): boolean =>
  until > now && until - now <= ttlMs;

export interface BoundedMapOptions {
  max: number;
  ttlMs?: number;
  now?: () => number;
}

export class BoundedMap<K, V> {
  readonly #entries = new Map<K, Entry<V>>();
  readonly #max: number;
  readonly #ttlMs: number;
  readonly #now: () => number;

  constructor({ max, ttlMs = Number.POSITIVE_INFINITY, now = Date.now }: BoundedMapOptions) {
    this.#max = max;
    this.#ttlMs = ttlMs;
    this.#now = now;
  }

  get(key: K): V | undefined {
    return this.#live(key)?.value;
  }

  has(key: K): boolean {
    return this.#live(key) !== undefined;
  }

  /** Writes an entry as the newest one. A full map drops its oldest entry for a new key. */
  set(key: K, value: V, ttlMs = this.#ttlMs): this {
    // An entry that is replaced needs no further room, so no other one goes.
    if (!this.#entries.delete(key)) this.#dropOldest();
    this.#entries.set(key, { value, ttlMs, until: this.#now() + ttlMs });
    return this;
  }

  delete(key: K): boolean {
    const held = this.has(key);
    this.#entries.delete(key);
    return held;
  }

  /** The number of entries that have not expired. */
  get size(): number {
    this.#sweep();
    return this.#entries.size;
  }

  *entries(): Generator<[K, V]> {
    this.#sweep();
    for (const [key, { value }] of this.#entries) yield [key, value];
  }

  *keys(): Generator<K> {
    for (const [key] of this.entries()) yield key;
  }

  *values(): Generator<V> {
    for (const [, value] of this.entries()) yield value;
  }

  #live(key: K): Entry<V> | undefined {
    const entry = this.#entries.get(key);
    if (!entry || isLive(entry, this.#now())) return entry;
    this.#entries.delete(key);
    return undefined;
  }

  #dropOldest(): void {
    const now = this.#now();
    for (const [key, entry] of this.#entries) {
      if (this.#entries.size < this.#max && isLive(entry, now)) return;
      this.#entries.delete(key);
    }
  }

  #sweep(): void {
    const now = this.#now();
    for (const [key, entry] of this.#entries) if (!isLive(entry, now)) this.#entries.delete(key);
  }
}
