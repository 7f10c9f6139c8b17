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

/**
 * Which groups hold which three letters in a row. Line breaks at the end let the last letters begin a triple too. It is
 * made anew at each start (a second for 100,000 groups), so it never has to be repaired.
 */
const WORDS = `
  CREATE VIRTUAL TABLE temp.words USING fts5 (
    text, content = '', contentless_delete = 1, tokenize = 'trigram case_sensitive 1'
  );
  CREATE VIRTUAL TABLE temp.triples USING fts5vocab (temp, words, row);
  INSERT INTO temp.words (rowid, text)
    SELECT rowid, nameLower || char(10) || descLower || char(10, 10) FROM groups;
  CREATE TEMP TRIGGER words_in AFTER INSERT ON main.groups BEGIN
    INSERT INTO words (rowid, text) VALUES (new.rowid, new.nameLower || char(10) || new.descLower || char(10, 10));
  END;
  CREATE TEMP TRIGGER words_out AFTER DELETE ON main.groups BEGIN
    DELETE FROM words WHERE rowid = old.rowid;
  END;
  CREATE TEMP TRIGGER words_new AFTER UPDATE OF nameLower, descLower ON main.groups
    WHEN old.nameLower <> new.nameLower OR old.descLower <> new.descLower
  BEGIN
    DELETE FROM words WHERE rowid = old.rowid;
    INSERT INTO words (rowid, text) VALUES (new.rowid, new.nameLower || char(10) || new.descLower || char(10, 10));
  END;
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
