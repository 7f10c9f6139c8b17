/** The registry's one file: whose key speaks for a domain, and the groups that are listed. */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { Database } from '@tarvesk/platform';

const TABLES = `
  CREATE TABLE IF NOT EXISTS domains (
    domain TEXT PRIMARY KEY, ed TEXT NOT NULL, firstSeen INTEGER, verified INTEGER DEFAULT 0
  );
  CREATE TABLE IF NOT EXISTS groups (
    roomId TEXT PRIMARY KEY, domain TEXT NOT NULL, name TEXT, description TEXT, nameLower TEXT, descLower TEXT,
    members INTEGER, type TEXT, updatedAt INTEGER, expiresAt INTEGER
  );
  CREATE TABLE IF NOT EXISTS withdrawals (roomId TEXT PRIMARY KEY, updatedAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL);
  CREATE INDEX IF NOT EXISTS gi_name ON groups (nameLower);
  CREATE INDEX IF NOT EXISTS gi_dom ON groups (domain);
  CREATE INDEX IF NOT EXISTS gi_size ON groups (members DESC, updatedAt DESC);
`;

/** As it is looked for: most people type е for ё. */
export const searchable = (text: string): string => text.toLowerCase().replaceAll('ё', 'е');

/** More members than this count as this many, so that an invented number doesn't lead every search for ever. */
export const MAX_MEMBERS = 10_000_000;
/** More listings than there can be in a hundred years: rows are numbered on, also by who lists and withdraws without end. */
const ROWS = 2 ** 39;

/** A group's number in the index of triples: the largest groups come first, and the rest of the number is its row. */
const placeOf = (group: string): string =>
  `((${MAX_MEMBERS} - min(${group}.members, ${MAX_MEMBERS})) * ${ROWS} + ${group}.rowid)`;
export const ROW_OF_PLACE = `words.rowid % ${ROWS}`;

const add = (group: string): string => `
  INSERT INTO words (rowid, text)
    VALUES (${placeOf(group)}, ${group}.nameLower || char(10) || ${group}.descLower || char(10, 10));`;
const remove = (group: string): string => `DELETE FROM words WHERE rowid = ${placeOf(group)};`;

/**
 * Which groups hold which three letters in a row. Line breaks at the end let the last letters begin a triple too. It is
 * made anew at each start (some seconds for 100,000 groups), so it never has to be repaired.
 */
const WORDS = `
  CREATE VIRTUAL TABLE temp.words USING fts5 (
    text, content = '', contentless_delete = 1, tokenize = 'trigram case_sensitive 1'
  );
  CREATE VIRTUAL TABLE temp.triples USING fts5vocab (temp, words, row);
  INSERT INTO temp.words (rowid, text)
    SELECT ${placeOf('groups')} AS place, nameLower || char(10) || descLower || char(10, 10)
    FROM groups ORDER BY place;
  CREATE TEMP TRIGGER words_in AFTER INSERT ON main.groups BEGIN ${add('new')} END;
  CREATE TEMP TRIGGER words_out AFTER DELETE ON main.groups BEGIN ${remove('old')} END;
  CREATE TEMP TRIGGER words_new AFTER UPDATE OF nameLower, descLower, members ON main.groups
    WHEN old.nameLower <> new.nameLower OR old.descLower <> new.descLower OR old.members <> new.members
  BEGIN ${remove('old')} ${add('new')} END;
`;

export function openRegistryDatabase(path: string): Database {
  mkdirSync(dirname(path), { recursive: true });
  const database = new Database(path);
  try {
    database.db.exec(TABLES + WORDS);
  } catch (error) {
    database.close();
    throw error;
  }
  return database;
}
