/** Finding groups by a part of their name or description, the largest first. */
import type { Database } from '@tarvesk/platform';
import { ROW_OF_PLACE, searchable } from './database.ts';

export interface FoundGroup {
  readonly roomId: string;
  readonly domain: string;
  readonly name: string;
  readonly description: string;
  readonly members: number;
  readonly type: string;
  readonly updatedAt: number;
}

/** No description is longer. */
const LONGEST = 400;
/** A part of one or two letters is in many groups, so it is looked for among the largest first. */
const LARGEST = 300;
/** Of groups of the same size the newest come first: so many more are looked at. */
const SAME_SIZE = 100;
/** A short part goes on with so many letters at most, as many as Chinese needs: invented texts have any number of them. */
const MOST_TRIPLES = 3000;
/** Of a longer part the index is asked for its beginning and its end only: each letter has its price. */
const ASKED = 12;

const COLUMNS = 'roomId, domain, name, description, members, type, updatedAt';
const ORDER = 'ORDER BY members DESC, updatedAt DESC LIMIT ?2';
const HOLDS = '(instr(nameLower, ?1) OR instr(descLower, ?1))';

const AMONG_LARGEST = `
  SELECT ${COLUMNS} FROM (SELECT * FROM groups ORDER BY members DESC, updatedAt DESC LIMIT ${LARGEST})
  WHERE ${HOLDS} ${ORDER}`;
/** The index gives the largest first, so that the search can end early. */
const BY_TRIPLES = `
  SELECT ${COLUMNS} FROM (
    SELECT groups.* FROM words CROSS JOIN groups ON groups.rowid = ${ROW_OF_PLACE}
    WHERE words MATCH ?3 AND ${HOLDS} ORDER BY words.rowid LIMIT ?2 + ${SAME_SIZE}
  ) ${ORDER}`;
const TRIPLES_FROM = `SELECT term FROM triples WHERE term >= ?1 AND term < ?2 LIMIT ${MOST_TRIPLES}`;

const LAST_LETTER = String.fromCodePoint(0x10ffff);
const quoted = (letters: readonly string[]): string => `"${letters.join('').replaceAll('"', '""')}"`;

export function createSearch(database: Database): (words: string, limit: number) => FoundGroup[] {
  const ask = (sql: string, ...values: (string | number)[]) =>
    database.prepare(sql).all(...values) as unknown as FoundGroup[];

  /** The triples that begin with the part; null when there are none. */
  function triplesFrom(part: string): string | null {
    const terms = database.prepare(TRIPLES_FROM).all(part, part + LAST_LETTER);
    return terms.length === 0 ? null : terms.map(({ term }) => quoted([String(term)])).join(' OR ');
  }

  function findShort(part: string, limit: number): FoundGroup[] {
    const found = ask(AMONG_LARGEST, part, limit);
    if (found.length === limit || part === '') return found;
    const triples = triplesFrom(part);
    return triples === null ? [] : ask(BY_TRIPLES, part, limit, triples);
  }

  return (words, limit) => {
    const lower = searchable(words);
    // Some ask for everything by such signs.
    const part = /^[%_]*$/.test(lower) ? '' : lower;
    // A question to the index ends at a zero.
    if (part.length > LONGEST || part.includes('\0')) return [];
    const letters = [...part];
    if (letters.length < 3) return findShort(part, limit);
    const ends = letters.length > 2 * ASKED ? [letters.slice(0, ASKED), letters.slice(-ASKED)] : [letters];
    return ask(BY_TRIPLES, part, limit, ends.map(quoted).join(' AND '));
  };
}
