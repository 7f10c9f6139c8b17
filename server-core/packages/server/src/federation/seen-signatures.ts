/**
 * Remembers signatures until they have expired. A busy homeserver sends millions in that time, so each takes twelve
 * bytes, in tables that are dropped as a whole.
 */
import { randomInt } from 'node:crypto';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@tarvesk/basics';

const WORDS = 3;
const START_BITS = 8;
/** Stands in place of an entry's first word when the place is free. */
const EMPTY = 0;

type Print = readonly [number, number, number];

/** The first bytes of a signature. They are as good as a hash of it. */
function printOf(signature: string): Print {
  const word = (index: number) => Number.parseInt(signature.slice(index * 8, index * 8 + 8), 16) >>> 0;
  return [word(0) || 1, word(1), word(2)];
}

class Prints {
  #bits = START_BITS;
  #words = new Uint32Array(WORDS << START_BITS);
  #used = 0;
  /** A random factor, so that nobody can choose signatures that all want one place. */
  readonly #factor = randomInt(2 ** 31) * 2 + 1;

  /** Where the entry stands, or the free place where it belongs. */
  #placeOf([a, b, c]: Print): number {
    const words = this.#words;
    let place = (Math.imul(b, this.#factor) >>> (32 - this.#bits)) * WORDS;
    while (words[place] !== EMPTY && (words[place] !== a || words[place + 1] !== b || words[place + 2] !== c))
      place = (place + WORDS) % words.length;
    return place;
  }

  has(print: Print): boolean {
    return this.#words[this.#placeOf(print)] !== EMPTY;
  }

  add(print: Print): void {
    const place = this.#placeOf(print);
    if (this.#words[place] !== EMPTY) return;
    this.#words.set(print, place);
    this.#used++;
    if (this.#used * WORDS * 3 > this.#words.length * 2) this.#grow();
  }

  #grow(): void {
    const old = this.#words;
    this.#bits++;
    this.#words = new Uint32Array(old.length * 2);
    for (let place = 0; place < old.length; place += WORDS) {
      const print: Print = [old[place] ?? EMPTY, old[place + 1] ?? 0, old[place + 2] ?? 0];
      if (print[0] !== EMPTY) this.#words.set(print, this.#placeOf(print));
    }
  }
}

export function createSeenSignatures(now: () => number) {
  /** The tables by the time at which all their entries have expired. */
  const tables = new Map<number, Prints>();

  function tableUntil(until: number): Prints {
    // Signatures that count for weeks share a table for three days. They are few, and every request looks into each
    // table.
    const step = until - now() > HOUR_MS ? 3 * DAY_MS : MINUTE_MS;
    const end = Math.ceil(until / step) * step;
    const known = tables.get(end);
    if (known) return known;
    for (const past of tables.keys()) if (past < now()) tables.delete(past);
    const made = new Prints();
    tables.set(end, made);
    return made;
  }

  return {
    has(signature: string): boolean {
      const print = printOf(signature);
      for (const table of tables.values()) if (table.has(print)) return true;
      return false;
    },
    add: (signature: string, until: number): void => tableUntil(until).add(printOf(signature)),
  };
}
