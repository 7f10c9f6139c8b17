/** The registry's database: the key of each domain, and the listed groups. */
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
  CREATE INDEX IF NOT EXISTS gi_name ON groups (nameLower);
  CREATE INDEX IF NOT EXISTS gi_dom ON groups (domain);
  CREATE INDEX IF NOT EXISTS gi_size ON groups (members DESC, updatedAt DESC);
`;

/** Makes texts comparable for the search: in lower case, and with е for ё, since most people type it so. */
export const searchable = (text: string): string => text.toLowerCase().replaceAll('ё', 'е');

export function openRegistryDatabase(path: string): Database {
  mkdirSync(dirname(path), { recursive: true });
  const database = new Database(path);
  try {
    database.db.exec(TABLES);
  } catch (error) {
    database.close();
    throw error;
  }
  return database;
}
