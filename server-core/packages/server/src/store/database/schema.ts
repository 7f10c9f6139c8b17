/** Every table and index of the homeserver's database, and the columns that later versions added. */
import { type Database, isDiskFull } from '@tarvesk/platform';
import { CHAT_PEER, member, SENDER } from '../messages/envelope-fields.ts';
import {
  DELETION_DUE,
  LASTS,
  LEGACY,
  LINE,
  PEER_DOMAIN,
  POST_HEAD,
  ROOM_OWNER,
  ROOM_PERIOD,
  ROOM_PRIVACY,
} from './record-fields.ts';

/** The website that an object of the sign-in provider belongs to. */
export const OAUTH_CLIENT = member('data', 'client_id');

const TABLES = `
CREATE TABLE IF NOT EXISTS users (userId TEXT PRIMARY KEY, publicBundle TEXT, keyBackup TEXT, seedBackup TEXT, updatedAt INTEGER);
CREATE TABLE IF NOT EXISTS tombstones (userId TEXT PRIMARY KEY, at INTEGER, reason TEXT, state TEXT, data TEXT);
CREATE TABLE IF NOT EXISTS legacy_duties (userId TEXT, owner TEXT, data TEXT, at INTEGER, PRIMARY KEY (userId, owner));
CREATE TABLE IF NOT EXISTS oauth (kind TEXT, id TEXT, owner TEXT, data TEXT, at INTEGER, PRIMARY KEY (kind, id));
CREATE TABLE IF NOT EXISTS devices (
  userId TEXT, deviceId TEXT, bundle TEXT, name TEXT, addedAt INTEGER, updatedAt INTEGER, revoked INTEGER DEFAULT 0,
  PRIMARY KEY (userId, deviceId)
);
CREATE TABLE IF NOT EXISTS accounts (
  userId TEXT PRIMARY KEY, data TEXT, isAdmin INTEGER DEFAULT 0, createdAt INTEGER, updatedAt INTEGER
);
CREATE TABLE IF NOT EXISTS tokens (token TEXT PRIMARY KEY, userId TEXT, createdAt INTEGER);
CREATE TABLE IF NOT EXISTS history (
  seq INTEGER PRIMARY KEY, userId TEXT, at INTEGER, roomId TEXT, msgId TEXT, toDevice TEXT, envelope TEXT
);
CREATE TABLE IF NOT EXISTS self_settings (userId TEXT PRIMARY KEY, data TEXT, updatedAt INTEGER);
CREATE TABLE IF NOT EXISTS rooms (id TEXT PRIMARY KEY, data TEXT, updatedAt INTEGER);
CREATE TABLE IF NOT EXISTS room_members (userId TEXT, roomId TEXT, PRIMARY KEY (userId, roomId));
CREATE TABLE IF NOT EXISTS away_rooms (userId TEXT, roomId TEXT, PRIMARY KEY (userId, roomId));
CREATE TABLE IF NOT EXISTS wallets (userId TEXT PRIMARY KEY, balance INTEGER DEFAULT 0, tx TEXT);
CREATE TABLE IF NOT EXISTS profiles (userId TEXT PRIMARY KEY, data TEXT);
CREATE TABLE IF NOT EXISTS queues (
  id INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT, userId TEXT, dedup TEXT, rec TEXT, at INTEGER
);
CREATE TABLE IF NOT EXISTS cursors (
  userId TEXT, deviceId TEXT, kind TEXT, pos INTEGER, updatedAt INTEGER, PRIMARY KEY (userId, deviceId, kind)
);
CREATE TABLE IF NOT EXISTS channel_keys (
  roomId TEXT, userId TEXT, epoch TEXT, wrapped TEXT, PRIMARY KEY (roomId, userId, epoch)
);
CREATE TABLE IF NOT EXISTS channel_secrets (roomId TEXT, epoch TEXT, keyHex TEXT, PRIMARY KEY (roomId, epoch));
CREATE TABLE IF NOT EXISTS channel_posts (seq INTEGER PRIMARY KEY, roomId TEXT, at INTEGER, data TEXT);
CREATE TABLE IF NOT EXISTS channel_post_ids (roomId TEXT, msgId TEXT, seq INTEGER, PRIMARY KEY (roomId, msgId));
CREATE TABLE IF NOT EXISTS post_edits (seq INTEGER PRIMARY KEY, at INTEGER);
CREATE TABLE IF NOT EXISTS channel_reactions (roomId TEXT, msgId TEXT, data TEXT, PRIMARY KEY (roomId, msgId));
CREATE TABLE IF NOT EXISTS last_seen (userId TEXT PRIMARY KEY, ts INTEGER);
CREATE TABLE IF NOT EXISTS meta (k TEXT PRIMARY KEY, v TEXT);
CREATE TABLE IF NOT EXISTS privacy (userId TEXT PRIMARY KEY, data TEXT);
CREATE TABLE IF NOT EXISTS peers (userId TEXT, peer TEXT, PRIMARY KEY (userId, peer));
CREATE TABLE IF NOT EXISTS purged (userId TEXT, msgId TEXT, at INTEGER, PRIMARY KEY (userId, msgId));
CREATE TABLE IF NOT EXISTS purge_marks (userId TEXT, peer TEXT, seq INTEGER, at INTEGER, PRIMARY KEY (userId, peer));
CREATE TABLE IF NOT EXISTS fed_pending (id TEXT PRIMARY KEY, path TEXT, hash TEXT, at INTEGER);
CREATE TABLE IF NOT EXISTS outbox (
  place INTEGER PRIMARY KEY, id TEXT UNIQUE, domain TEXT, path TEXT, payer TEXT, size INTEGER, at INTEGER,
  attempts INTEGER, staleSent INTEGER, body TEXT
);
CREATE TABLE IF NOT EXISTS placed (
  place INTEGER PRIMARY KEY, id TEXT UNIQUE, domain TEXT, path TEXT, payer TEXT, size INTEGER, at INTEGER, body TEXT,
  blob TEXT, placedAt INTEGER, checkAt INTEGER
);
CREATE TABLE IF NOT EXISTS handled_packets (id TEXT PRIMARY KEY, at INTEGER);
CREATE TABLE IF NOT EXISTS dm_retention (
  userId TEXT, peer TEXT, ttl TEXT, owner TEXT, at INTEGER, PRIMARY KEY (userId, peer)
);
CREATE TABLE IF NOT EXISTS drive_mirror (
  userId TEXT, slot TEXT, pointer TEXT, token TEXT, at INTEGER, PRIMARY KEY (userId, slot)
);
CREATE TABLE IF NOT EXISTS drive_pin (
  driveId TEXT PRIMARY KEY, userId TEXT, chunks TEXT, at INTEGER, have INTEGER, total INTEGER, reportAt INTEGER,
  nodeSeen TEXT
);
CREATE TABLE IF NOT EXISTS scheduled (
  id TEXT PRIMARY KEY, userId TEXT, at INTEGER, mode TEXT, peer TEXT, roomId TEXT, msgId TEXT, envelopes TEXT,
  selfBlob TEXT, createdAt INTEGER, tries INTEGER, lastTry INTEGER
);
CREATE TABLE IF NOT EXISTS del_log (
  id INTEGER PRIMARY KEY AUTOINCREMENT, at INTEGER, userId TEXT, kind TEXT, target TEXT, n INTEGER, detail TEXT
);
CREATE TABLE IF NOT EXISTS archive (
  userId TEXT, chat TEXT, msgId TEXT, at INTEGER, ver INTEGER, del INTEGER DEFAULT 0, blob TEXT, useq INTEGER,
  PRIMARY KEY (userId, chat, msgId)
);
CREATE TABLE IF NOT EXISTS cold_chunks (
  place INTEGER PRIMARY KEY, list TEXT, id TEXT, at INTEGER, UNIQUE (list, id)
);
CREATE TABLE IF NOT EXISTS cold_packs (
  id TEXT PRIMARY KEY, chunk TEXT, nonce TEXT, ep TEXT, pin TEXT, bytes INTEGER, live INTEGER
);
CREATE TABLE IF NOT EXISTS cold_packed (
  pack TEXT, file TEXT, off INTEGER, len INTEGER, PRIMARY KEY (pack, file)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS comments (
  id INTEGER PRIMARY KEY AUTOINCREMENT, roomId TEXT, thread TEXT, msgId TEXT, at INTEGER, sender TEXT, data TEXT,
  del INTEGER DEFAULT 0, editedAt INTEGER DEFAULT 0
);
`;

const ADDED_COLUMNS = [
  ['tokens', 'deviceId', 'TEXT'],
  ['tokens', 'heard', 'INTEGER'],
  ['room_members', 'since', 'INTEGER'],
  ['away_rooms', 'leftAt', 'INTEGER'],
  ['away_rooms', 'owner', 'TEXT'],
  ['devices', 'info', 'TEXT'],
  ['channel_posts', 'rseq', 'INTEGER'],
  ['dm_retention', 'peerAt', 'INTEGER'],
  ['dm_retention', 'other', 'TEXT'],
  ['purged', 'roomId', 'TEXT'],
  ['purged', 'server', 'TEXT'],
  ['post_edits', 'roomId', 'TEXT'],
  ['post_edits', 'changedAt', 'INTEGER'],
  ['post_edits', 'movedAt', 'INTEGER'],
] as const;

/** Each index with its columns. When a text changes here, older databases build that index anew. */
const INDEXES: Record<string, string> = {
  idx_tokens_user: 'ON tokens (userId)',
  idx_hist_msg: 'ON history (msgId, userId)',
  idx_hist_room: 'ON history (userId, roomId, seq) WHERE roomId IS NOT NULL',
  idx_rooms_changed: 'ON rooms (updatedAt)',
  idx_rm_room: 'ON room_members (roomId)',
  idx_q: 'ON queues (kind, userId, id)',
  idx_q_same: 'ON queues (userId, kind, dedup) WHERE dedup IS NOT NULL',
  idx_cp: 'ON channel_posts (roomId, seq)',
  idx_edits_room: 'ON post_edits (roomId, changedAt)',
  idx_oauth_owner: 'ON oauth (kind, owner)',
  idx_oauth_client: `ON oauth (kind, (${OAUTH_CLIENT}))`,
  idx_sched_user: 'ON scheduled (userId, at)',
  idx_sched_due: 'ON scheduled (mode, at)',
  idx_arch_u: 'ON archive (userId, useq)',
  idx_arch_c: 'ON archive (userId, chat, at) WHERE del = 0',
  idx_arch_live: 'ON archive (userId, octet_length(blob), useq) WHERE del = 0',
  // In this index a room's reactions lie in the order of their last change, so the latest are found without sorting.
  idx_cr_room: 'ON channel_reactions (roomId)',
  idx_cm_msg: 'UNIQUE ON comments (roomId, msgId)',
  // The deletion mark is in the index, so that comments are counted without being read.
  idx_cm_thr: 'ON comments (roomId, thread, id, del)',
  idx_ob_domain: 'ON outbox (domain, place, path) WHERE path IS NOT NULL',
  idx_ob_line: `ON outbox (domain, (${LINE}), place) WHERE path IS NOT NULL`,
  idx_ob_copy: 'ON outbox (domain, body) WHERE path IS NULL',
  idx_ob_payer: 'ON outbox (payer)',
  idx_ob_purge: "ON outbox (payer, domain) WHERE path LIKE '%/conv-purge'",
  idx_ob_at: `ON outbox ((${LASTS}), at)`,
  idx_ob_told: 'ON outbox (domain, at) WHERE staleSent = 0',
  idx_pl_domain: `ON placed (domain, (${LINE}), path, place)`,
  idx_pl_check: 'ON placed (checkAt)',
  idx_pl_payer: 'ON placed (payer)',
  idx_pl_at: `ON placed ((${LASTS}), at)`,
  idx_pl_newest: 'ON placed (domain, at)',
  idx_cp_r: `ON channel_posts (roomId, rseq, seq, at, (${POST_HEAD}))`,
  // These indexes show periodic jobs what is due, without reading every record.
  idx_acc_deletion: `ON accounts ((${DELETION_DUE})) WHERE (${DELETION_DUE}) > 0`,
  idx_acc_admin: 'ON accounts (userId) WHERE isAdmin = 1',
  idx_acc_legacy: `ON accounts (userId) WHERE (${LEGACY}) IS NOT NULL`,
  idx_rooms_timed: `ON rooms ((${ROOM_PERIOD})) WHERE (${ROOM_PERIOD}) > ''`,
  idx_rooms_public: `ON rooms (id) WHERE (${ROOM_PRIVACY}) = 'public'`,
  idx_cm_old: 'ON comments (roomId, at) WHERE del = 0',
  idx_rooms_owner: `ON rooms ((${ROOM_OWNER}))`,
  idx_cold_list: 'ON cold_chunks (list, at)',
  idx_pin_user: 'ON drive_pin (userId)',
  idx_peers_peer: 'ON peers (peer)',
  idx_peers_domain: `ON peers (${PEER_DOMAIN}, userId)`,
  // This index holds all that tells the chat and the device of a message. So a quiet chat in a long history is found
  // without reading other messages.
  idx_hist_chats: `ON history (userId, seq, toDevice, roomId, (${SENDER}), (${CHAT_PEER}))`,
};

const RETIRED_INDEXES = ['idx_mirror_home', 'idx_duty_domain', 'idx_hist_user'];

/** Creates missing tables, columns and indexes, also in databases of older releases. */
export function applySchema(database: Database, log: (line: string) => void = () => {}): void {
  database.transaction(() => {
    database.db.exec(TABLES);
    for (const [table, column, type] of ADDED_COLUMNS) {
      const present = database.once(`SELECT 1 FROM pragma_table_info('${table}') WHERE name = ?`).get(column);
      if (!present) database.db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
    }
    for (const name of RETIRED_INDEXES) database.db.exec(`DROP INDEX IF EXISTS ${name}`);
  });
  for (const [name, covered] of Object.entries(INDEXES)) applyIndex(database, name, covered, log);
}

function applyIndex(database: Database, name: string, covered: string, log: (line: string) => void): void {
  const [unique, on] = covered.startsWith('UNIQUE ') ? ['UNIQUE ', covered.slice(7)] : ['', covered];
  // SQLite keeps the statement that made an index. If its text differs, the index is of an older release.
  const sql = `CREATE ${unique}INDEX ${name} ${on}`;
  const row = database.once("SELECT sql FROM sqlite_schema WHERE type = 'index' AND name = ?").get(name);
  if (row?.sql === sql) return;
  // Tells the operator why the start takes so long. After a restart the index would be built from the beginning.
  if (row) log('база данных перестраивается для новой версии: большая — несколько минут, не прерывайте');
  try {
    database.transaction(() => database.db.exec(`DROP INDEX IF EXISTS ${name}; ${sql}`));
  } catch (error) {
    // The disk is full. The homeserver goes on with the old form of the index, which is only slower.
    if (!row || !isDiskFull(error)) throw error;
    database.db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  }
}
