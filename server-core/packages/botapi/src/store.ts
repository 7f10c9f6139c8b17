/** The one file of the bot API: bots with their keys, and what waits for their programs. */
import { basename, dirname } from 'node:path';
import { every, HOUR_MS } from '@tarvesk/basics';
import type { ClientState } from '@tarvesk/client';
import { randomHex } from '@tarvesk/crypto/bytes';
import { Database, lockDataFolder, type Row } from '@tarvesk/platform';
import type { BotMessage, BotUpdate } from './messages.ts';

export interface Bot {
  readonly id: number;
  readonly login: string;
  readonly userId: string;
  readonly name: string;
  readonly token: string;
  readonly kind: 'bot' | 'father';
  readonly creator: string | null;
  /** Seconds. */
  readonly createdAt: number;
}

export type NewBot = Pick<Bot, 'login' | 'userId' | 'name' | 'kind' | 'creator'>;

/** An account that is being registered: with this a start after a crash goes on, instead of finding the name taken. */
export interface Making {
  readonly password: string;
  readonly state: ClientState;
}

export interface SentText {
  readonly msgId: string;
  readonly chatId: string;
  readonly text: string;
  /** Ms. */
  readonly at: number;
}

/** As many repeats as a bot can be brought by its homeserver after a crash. */
const KNOWN_MESSAGES = 10_000;
/** Going through all known messages takes longer than storing one. */
const TRIM_EVERY = 100;
/** Posts of one room that wait for a key. */
const UNREAD_POSTS = 1000;
/** The head of a room that is known by its name only. */
const NO_HEAD = -1;
/** As long as the homeserver keeps news for a device that sleeps. */
const UPDATE_S = 180 * 86_400;
const SENT_TEXTS = 1000;
const SENT_MS = 7 * 86_400_000;
/** In characters, and always one update: anybody may write long texts, and a program that can't get them never confirms them. */
const UPDATES_AT_ONCE = 4 * 1024 * 1024;

const TABLES = `
  CREATE TABLE IF NOT EXISTS bots (
    id INTEGER PRIMARY KEY AUTOINCREMENT, login TEXT NOT NULL, userId TEXT NOT NULL UNIQUE, name TEXT NOT NULL,
    token TEXT NOT NULL UNIQUE, password TEXT NOT NULL, kind TEXT NOT NULL DEFAULT 'bot', creator TEXT, state TEXT,
    createdAt INTEGER NOT NULL, lastUpdate INTEGER NOT NULL DEFAULT 0
  );
  CREATE TABLE IF NOT EXISTS updates (
    botId INTEGER NOT NULL, updateId INTEGER NOT NULL, payload TEXT NOT NULL, PRIMARY KEY (botId, updateId)
  );
  CREATE TABLE IF NOT EXISTS known (
    n INTEGER PRIMARY KEY AUTOINCREMENT, botId INTEGER NOT NULL, message TEXT NOT NULL, UNIQUE (botId, message)
  );
  CREATE INDEX IF NOT EXISTS known_order ON known (botId);
  CREATE TABLE IF NOT EXISTS heads (
    botId INTEGER NOT NULL, roomId TEXT NOT NULL, rseq INTEGER NOT NULL, PRIMARY KEY (botId, roomId)
  );
  CREATE TABLE IF NOT EXISTS unread (
    botId INTEGER NOT NULL, roomId TEXT NOT NULL, rseq INTEGER NOT NULL, PRIMARY KEY (botId, roomId, rseq)
  );
  CREATE TABLE IF NOT EXISTS sent (
    n INTEGER PRIMARY KEY AUTOINCREMENT, botId INTEGER NOT NULL, msgId TEXT NOT NULL, chatId TEXT NOT NULL,
    text TEXT NOT NULL, at INTEGER NOT NULL, UNIQUE (botId, msgId)
  );
  CREATE INDEX IF NOT EXISTS sent_order ON sent (botId);
  CREATE INDEX IF NOT EXISTS sent_to ON sent (botId, chatId);
  CREATE TABLE IF NOT EXISTS makings (
    userId TEXT NOT NULL, creator TEXT NOT NULL, password TEXT NOT NULL, state TEXT NOT NULL, PRIMARY KEY (userId, creator)
  );
`;

/** Added since the first version of the table. */
const LATER_COLUMNS = {
  kind: "TEXT NOT NULL DEFAULT 'bot'",
  creator: 'TEXT',
  lastUpdate: 'INTEGER NOT NULL DEFAULT 0',
};
const OF_BOT = ['updates', 'known', 'heads', 'unread', 'sent'] as const;
const COLUMNS = 'id, login, userId, name, token, kind, creator, createdAt';

const newToken = (id: number): string => `${id}:${randomHex(16)}`;
const asBot = (row: Row | undefined): Bot | null => (row ? (row as unknown as Bot) : null);

function upgrade(database: Database): void {
  const present = new Set(
    database.db
      .prepare('PRAGMA table_info(bots)')
      .all()
      .map(({ name }) => name),
  );
  for (const [name, type] of Object.entries(LATER_COLUMNS))
    if (!present.has(name)) database.db.exec(`ALTER TABLE bots ADD COLUMN ${name} ${type}`);
  // Programs ask for what follows the last number that they know, also after a restore.
  database.db.exec(`
    UPDATE bots SET password = '' WHERE password <> '';
    UPDATE bots SET lastUpdate = max(lastUpdate, unixepoch(),
      coalesce((SELECT max(updateId) FROM updates WHERE botId = bots.id), 0));
  `);
}

export type BotStore = ReturnType<typeof openBotStore>;

export function openBotStore(path: string) {
  // A homeserver beside it may run the same bots: each would answer twice, and their keys would part.
  const unlock = lockDataFolder(dirname(path), false, `.${basename(path)}.lock`);
  const database = new Database(path);
  try {
    // What is confirmed to the homeserver must survive a power cut here.
    database.db.exec(`PRAGMA synchronous = FULL; ${TABLES}`);
    upgrade(database);
  } catch (error) {
    database.close();
    unlock();
    throw error;
  }
  // Updates of programs that never come back would fill the disk. What bots have read and users have erased would stay in the log.
  const tidying = every('журнал базы', HOUR_MS, () =>
    database.db.exec(`DELETE FROM updates WHERE payload ->> '$.message.date' < ${Date.now() / 1000 - UPDATE_S};
      PRAGMA wal_checkpoint(TRUNCATE)`),
  );
  const run = (sql: string, ...values: (string | number | null)[]) => database.prepare(sql).run(...values);
  const get = (sql: string, ...values: (string | number | null)[]) => database.prepare(sql).get(...values);
  const all = (sql: string, ...values: (string | number | null)[]) => database.prepare(sql).all(...values);

  function trimKnown(botId: number): void {
    run(
      `DELETE FROM known WHERE botId = ?1 AND n <=
         (SELECT n FROM known WHERE botId = ?1 ORDER BY n DESC LIMIT 1 OFFSET ${KNOWN_MESSAGES})`,
      botId,
    );
  }

  return {
    database,
    close() {
      tidying.stop();
      database.close();
      unlock();
    },

    bots: (kind: Bot['kind']) =>
      all(`SELECT ${COLUMNS} FROM bots WHERE kind = ? ORDER BY id`, kind) as unknown as Bot[],
    bot: (id: number) => asBot(get(`SELECT ${COLUMNS} FROM bots WHERE id = ?`, id)),
    botOf: (userId: string) => asBot(get(`SELECT ${COLUMNS} FROM bots WHERE userId = ?`, userId)),

    /** The account is there: its bot begins, and what would have gone on with its making ends. */
    addBot: ({ login, userId, name, kind, creator }: NewBot, state: string, now: number): Bot =>
      database.transaction(() => {
        const placeholder = `${kind === 'father' ? 'father' : 't'}-${randomHex(12)}`;
        const { lastInsertRowid } = run(
          `INSERT INTO bots (login, userId, name, token, password, kind, creator, state, createdAt)
           VALUES (?, ?, ?, ?, '', ?, ?, ?, ?)`,
          login,
          userId,
          name,
          placeholder,
          kind,
          creator,
          state,
          Math.floor(now / 1000),
        );
        const id = Number(lastInsertRowid);
        const token = kind === 'father' ? placeholder : newToken(id);
        run('UPDATE bots SET token = ? WHERE id = ?', token, id);
        run('DELETE FROM makings WHERE userId = ?', userId);
        return { id, login, userId, name, token, kind, creator, createdAt: Math.floor(now / 1000) };
      }),
    renewToken(id: number): string {
      const token = newToken(id);
      run('UPDATE bots SET token = ? WHERE id = ?', token, id);
      return token;
    },
    deleteBot: (id: number) =>
      database.transaction(() => {
        for (const table of OF_BOT) run(`DELETE FROM ${table} WHERE botId = ?`, id);
        run('DELETE FROM bots WHERE id = ?', id);
      }),

    state: (id: number) => get('SELECT state FROM bots WHERE id = ?', id)?.state as string | null | undefined,
    saveState: (id: number, state: string) => run('UPDATE bots SET state = ? WHERE id = ?', state, id),

    /** Each creator has his own: nobody's try ends that of somebody else. */
    making(userId: string, creator: string | null): Making | null {
      const row = get(
        'SELECT password, state FROM makings WHERE userId = ? AND creator = ?',
        userId,
        creator ?? '',
      );
      return row ? { password: String(row.password), state: JSON.parse(String(row.state)) } : null;
    },
    saveMaking: (userId: string, creator: string | null, { password, state }: Making) =>
      run(
        'REPLACE INTO makings (userId, creator, password, state) VALUES (?, ?, ?, ?)',
        userId,
        creator ?? '',
        password,
        JSON.stringify(state),
      ),
    dropMaking: (userId: string, creator: string | null) =>
      run('DELETE FROM makings WHERE userId = ? AND creator = ?', userId, creator ?? ''),

    /** False when the bot had this message already: homeservers repeat what they don't know to be stored. */
    addUpdate: (botId: number, message: BotMessage): boolean =>
      database.transaction(() => {
        const key = JSON.stringify([message.from.id, message.chat.id, message.message_id]);
        if (run('INSERT OR IGNORE INTO known (botId, message) VALUES (?, ?)', botId, key).changes === 0)
          return false;
        const row = get(
          'UPDATE bots SET lastUpdate = lastUpdate + 1 WHERE id = ? RETURNING lastUpdate',
          botId,
        );
        if (!row) return false;
        const update: BotUpdate = { update_id: Number(row.lastUpdate), message };
        run(
          'INSERT INTO updates (botId, updateId, payload) VALUES (?, ?, ?)',
          botId,
          update.update_id,
          JSON.stringify(update),
        );
        if (update.update_id % TRIM_EVERY === 0) trimKnown(botId);
        return true;
      }),
    /** The next ones, as many as fit into an answer. */
    updates(botId: number, offset: number, limit: number): BotUpdate[] {
      const rows = database
        .prepare('SELECT payload FROM updates WHERE botId = ? AND updateId >= ? ORDER BY updateId LIMIT ?')
        .iterate(botId, offset, limit);
      const found: BotUpdate[] = [];
      let chars = 0;
      for (const { payload } of rows) {
        chars += String(payload).length;
        if (found.length > 0 && chars > UPDATES_AT_ONCE) break;
        found.push(JSON.parse(String(payload)));
      }
      return found;
    },
    confirmUpdates: (botId: number, below: number) =>
      run('DELETE FROM updates WHERE botId = ? AND updateId < ?', botId, below),

    /** Up to which post of a room the bot has been told of everything; null before it was first looked at. */
    head(botId: number, roomId: string): number | null {
      const row = get('SELECT rseq FROM heads WHERE botId = ? AND roomId = ?', botId, roomId);
      return row && Number(row.rseq) !== NO_HEAD ? Number(row.rseq) : null;
    },
    setHead: (botId: number, roomId: string, rseq: number) =>
      run(
        `INSERT INTO heads (botId, roomId, rseq) VALUES (?, ?, ?)
         ON CONFLICT (botId, roomId) DO UPDATE SET rseq = max(rseq, excluded.rseq)`,
        botId,
        roomId,
        rseq,
      ),
    rooms: (botId: number): string[] =>
      all('SELECT roomId FROM heads WHERE botId = ?', botId).map(({ roomId }) => String(roomId)),
    /** `rseq`: the room's last post before the invitation, as far as its homeserver tells. A head that is known stays. */
    addRoom: (botId: number, roomId: string, rseq = NO_HEAD) =>
      run(
        `INSERT INTO heads (botId, roomId, rseq) VALUES (?, ?, ?)
         ON CONFLICT (botId, roomId) DO UPDATE SET rseq = excluded.rseq WHERE rseq = ${NO_HEAD}`,
        botId,
        roomId,
        rseq,
      ),
    dropRoom: (botId: number, roomId: string) =>
      database.transaction(() => {
        for (const table of ['heads', 'unread'])
          run(`DELETE FROM ${table} WHERE botId = ? AND roomId = ?`, botId, roomId);
      }),

    /** Posts that wait for a key, in their order. */
    unread: (botId: number, roomId: string): number[] =>
      all('SELECT rseq FROM unread WHERE botId = ? AND roomId = ? ORDER BY rseq', botId, roomId).map(
        ({ rseq }) => Number(rseq),
      ),
    addUnread(botId: number, roomId: string, rseq: number): void {
      run('INSERT OR IGNORE INTO unread (botId, roomId, rseq) VALUES (?, ?, ?)', botId, roomId, rseq);
      run(
        `DELETE FROM unread WHERE botId = ?1 AND roomId = ?2 AND rseq <= (SELECT rseq FROM unread
           WHERE botId = ?1 AND roomId = ?2 ORDER BY rseq DESC LIMIT 1 OFFSET ${UNREAD_POSTS})`,
        botId,
        roomId,
      );
    },
    dropUnread: (botId: number, roomId: string, rseq: number) =>
      run('DELETE FROM unread WHERE botId = ? AND roomId = ? AND rseq = ?', botId, roomId, rseq),

    keepSent: (botId: number, { msgId, chatId, text, at }: SentText) =>
      database.transaction(() => {
        run(
          'REPLACE INTO sent (botId, msgId, chatId, text, at) VALUES (?, ?, ?, ?, ?)',
          botId,
          msgId,
          chatId,
          text,
          at,
        );
        run(
          `DELETE FROM sent WHERE botId = ?1 AND (at < ?2 OR n <=
             (SELECT n FROM sent WHERE botId = ?1 ORDER BY n DESC LIMIT 1 OFFSET ${SENT_TEXTS}))`,
          botId,
          at - SENT_MS,
        );
      }),
    dropSent: (botId: number, msgId: string) =>
      run('DELETE FROM sent WHERE botId = ? AND msgId = ?', botId, msgId),
    sent: (botId: number, msgId: string) =>
      get(
        'SELECT msgId, chatId, text, at FROM sent WHERE botId = ? AND msgId = ?',
        botId,
        msgId,
      ) as unknown as SentText | undefined,
    /** By their ids: anybody may have a bot repeat long texts, and together they may be larger than the memory. */
    lastSentTo: (botId: number, chatId: string, limit: number): string[] =>
      all(
        'SELECT msgId FROM sent WHERE botId = ? AND chatId = ? ORDER BY n DESC LIMIT ?',
        botId,
        chatId,
        limit,
      )
        .map(({ msgId }) => String(msgId))
        .reverse(),
  };
}
