/** Finding groups by a part of their name or description, the largest first. */
import type { Database } from '@tarvesk/platform';

export interface FoundGroup {
  readonly roomId: string;
  readonly domain: string;
  readonly name: string;
  readonly description: string;
  readonly members: number;
  readonly type: string;
  readonly updatedAt: number;
}

/** A part that many groups contain is found among the largest of them; for others the index of triples is quicker. */
const LARGEST = 1000;

const COLUMNS = 'roomId, domain, name, description, members, type, updatedAt';
const ORDER = 'ORDER BY members DESC, updatedAt DESC LIMIT ?2';
const HOLDS = '(instr(nameLower, ?1) OR instr(descLower, ?1))';

const AMONG_LARGEST = `
  SELECT ${COLUMNS} FROM (SELECT * FROM groups ORDER BY members DESC, updatedAt DESC LIMIT ${LARGEST})
  WHERE ${HOLDS} ${ORDER}`;
const AMONG_ALL = `SELECT ${COLUMNS} FROM groups WHERE ${HOLDS} ${ORDER}`;
const BY_TRIPLES = `
  SELECT ${COLUMNS} FROM groups WHERE rowid IN (SELECT rowid FROM words WHERE words MATCH ?3) AND ${HOLDS} ${ORDER}`;
const TRIPLES_FROM = 'SELECT term FROM triples WHERE term >= ?1 AND term < ?2';

const LAST_LETTER = String.fromCodePoint(0x10ffff);
const quoted = (text: string): string => `"${text.replaceAll('"', '""')}"`;

export function createSearch(database: Database): (words: string, limit: number) => FoundGroup[] {
  /** What the index of triples is asked for; null when it knows no text with this part. */
  function triples(part: string): string | null {
    if ([...part].length >= 3) return quoted(part);
    const terms = database.prepare(TRIPLES_FROM).all(part, part + LAST_LETTER);
    return terms.length === 0 ? null : terms.map(({ term }) => quoted(String(term))).join(' OR ');
  }

  return (words, limit) => {
    const part = words.toLowerCase().replace(/[%_]/g, '');
    const found = database.prepare(AMONG_LARGEST).all(part, limit);
    if (found.length === limit) return found as unknown as FoundGroup[];
    // A single letter begins more triples than a question may name.
    if ([...part].length < 2) return database.prepare(AMONG_ALL).all(part, limit) as unknown as FoundGroup[];
    const asked = triples(part);
    return asked === null
      ? []
      : (database.prepare(BY_TRIPLES).all(part, limit, asked) as unknown as FoundGroup[]);
  };
}
