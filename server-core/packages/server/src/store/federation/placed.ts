/**
 * Requests that lie on dead-drop nodes. They are kept here until the other homeserver has confirmed them, since nodes
 * belong to strangers and may lose them.
 */
import { FEDERATION, nonEmpty } from '@tarvesk/wire';
import { reading } from '../database/columns.ts';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { PAGE_BYTES, readWithin } from '../database/limits.ts';
import { LINE } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';
import { sweep } from '../database/sweep.ts';
import { type ChatSetting, takeExpired } from './outbox.ts';

/** The other homeserver looks for packets every 20 seconds, and confirms none sooner. */
const FIRST_LOOK_MS = 20_000;
const LOOK_TAKES_MS = 120_000;
/** How long a received packet is remembered. No node brings it again after that. */
const REMEMBERED_MS = 31 * 86_400_000;

const [SEND, EDIT] = [`${FEDERATION}send`, `${FEDERATION}edit`];

/**
 * For each kind of deletion, the fields that name the deleted messages. If these still wait to be sent, they are
 * removed: sent later, they would come back.
 */
const OVERTAKES: Readonly<Record<string, readonly ('to' | 'msgId')[]>> = {
  delete: ['to', 'msgId'],
  'delete-request': ['msgId'],
  'conv-purge': ['to'],
};
/**
 * Messages of a direct chat. Group messages between the same two people don't belong to it, nor do keys, which also
 * open group messages.
 */
const IS_OF_CHAT = "body ->> '$.roomId' IS NULL AND body ->> '$.kind' IS NOT 'ek-share'";

const toPlaced = reading({
  id: String,
  domain: String,
  path: String,
  body: (text): Record<string, unknown> => readJson(text, {}),
  at: num,
  /** The id of the sealed packet on the nodes. Empty when it was confirmed. */
  blob: String,
  placedAt: num,
});
export type PlacedItem = ReturnType<typeof toPlaced>;

export const placedOps = (core: StoreCore) => ({
  /** Moves a request from the outbox to the table `placed`. False when it was no longer in the outbox. */
  placeOutbox: (id: string, blob: string): boolean =>
    core._tx(() => {
      const moved = core._run`
        INSERT OR REPLACE INTO placed (id, domain, path, payer, at, body, blob, placedAt, checkAt)
        SELECT id, domain, path, payer, at, body, ${blob}, ${core.now()}, ${core.now() + FIRST_LOOK_MS}
          FROM outbox WHERE id = ${id}`;
      core._run`DELETE FROM outbox WHERE id = ${id}`;
      return moved > 0;
    }),

  /**
   * Gives requests of which a confirmation may have come, as many as fit into memory. They are not given again for two
   * minutes.
   */
  takeDuePlaced: (limit: number): PlacedItem[] =>
    core._tx(() => {
      const due = sql`SELECT ${toPlaced.names} FROM placed WHERE checkAt <= ${core.now()} ORDER BY checkAt LIMIT ${limit} + 0`;
      const items = readWithin(core, due, PAGE_BYTES, ({ body }) => String(body).length, toPlaced);
      core._run`UPDATE placed SET checkAt = ${core.now() + LOOK_TAKES_MS}
        WHERE id IN (SELECT value FROM json_each(${JSON.stringify(items.map(({ id }) => id))}))`;
      return items;
    }),

  lookAgainAt(id: string, at: number): void {
    core._run`UPDATE placed SET checkAt = ${at} WHERE id = ${id}`;
  },

  placedAnew(id: string, blob: string): void {
    core._run`UPDATE placed SET blob = ${blob}, placedAt = ${core.now()},
      checkAt = ${core.now() + FIRST_LOOK_MS} WHERE id = ${id}`;
  },

  /**
   * Notes that a message was confirmed over the nodes, but perhaps by a stranger. It is kept, and sent once the true
   * homeserver is reached.
   */
  settlePlaced(id: string): void {
    core._run`UPDATE placed SET blob = '', checkAt = ${Number.MAX_SAFE_INTEGER} WHERE id = ${id}`;
  },

  /** Ids of messages from one user to another, up to a given time, that the other homeserver has not confirmed yet. */
  waitingMessages: (domain: string, from: string, to: string, until: number): string[] =>
    (['outbox', 'placed'] as const).flatMap((table) =>
      core._all`SELECT DISTINCT body ->> '$.msgId' AS msgId FROM ${raw(table)} WHERE payer = ${from}
        AND domain = ${domain} AND path = ${SEND} AND body ->> '$.to' = ${to} AND ${raw(IS_OF_CHAT)}
        AND body ->> '$._fsig.ts' <= ${until}`.flatMap(({ msgId }) => nonEmpty(msgId) ?? []),
    ),

  countPlaced: (): number =>
    core._number`SELECT count(*) FROM placed WHERE checkAt < ${Number.MAX_SAFE_INTEGER}`,

  /** The next unconfirmed message of a line for a homeserver, behind the place `after`. */
  nextPlacedMessage(domain: string, after: number, line: string): (PlacedItem & { place: number }) | null {
    const row = core._get`SELECT ${toPlaced.names}, place FROM placed WHERE domain = ${domain}
      AND (${raw(LINE)}) = ${line} AND place > ${after} AND path = ${SEND} ORDER BY place LIMIT 1`;
    return row ? { ...toPlaced(row), place: num(row.place) } : null;
  },

  /**
   * Removes waiting messages that a purge or deletion has erased, from the outbox as well. If they were sent after the
   * purge, they would count as new messages.
   */
  removeErased({ domain, path, body }: ChatSetting, signedAt: number): void {
    const common = OVERTAKES[path.slice(FEDERATION.length)];
    if (!common) return;
    const roomId = nonEmpty(body.roomId);
    const chat = roomId ? sql`AND body ->> '$.roomId' = ${roomId}` : sql`AND ${raw(IS_OF_CHAT)}`;
    const erased = common.reduce(
      (others, name) => sql`${others} AND body ->> ${`$.${name}`} = ${String(body[name])}`,
      sql`domain = ${domain} AND path IN (${SEND}, ${EDIT}) AND body ->> '$._fsig.ts' <= ${signedAt} ${chat}`,
    );
    const author = nonEmpty(body.from);
    if (!author) core._run`DELETE FROM placed WHERE ${erased}`;
    else
      for (const table of ['outbox', 'placed'])
        core._run`DELETE FROM ${raw(table)} WHERE payer = ${author} AND ${erased}`;
  },

  /**
   * Removes requests that were queued before `cutoffMs`, and gives them, a few at a time. `lasts` chooses between
   * requests that wait longer than others, such as deletions, and all others.
   */
  prunePlaced: (cutoffMs: number, limit: number, lasts: boolean): PlacedItem[] =>
    takeExpired(core, 'placed', { cutoffMs, limit, lasts }, toPlaced),

  /** Whether a packet from the nodes was received before. */
  isPacketHandled: (id: string): boolean => core._has`SELECT 1 FROM handled_packets WHERE id = ${id}`,

  rememberPackets(ids: readonly string[]): void {
    core._tx(() => {
      for (const id of ids)
        core._run`INSERT OR IGNORE INTO handled_packets (id, at) VALUES (${id}, ${core.now()})`;
    });
  },

  pruneHandledPackets: (): Generator<number> =>
    sweep(core, 'handled_packets', 'at < ?', core.now() - REMEMBERED_MS),
});
