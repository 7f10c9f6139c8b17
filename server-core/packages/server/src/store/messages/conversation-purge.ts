/** Erases a user's copies of a direct chat, and whatever would bring them back. */
import { AppError, inChunks } from '@tarvesk/basics';
import type { Row } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import { num, readJson, type StoreCore, textOrNull } from '../database/core.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { chatOf, inChat, ofPeer } from './copies.ts';
import { member } from './envelope-fields.ts';
import { journalPurged } from './purge-journal.ts';
import { stretches } from './stretches.ts';

export interface ConversationPurge {
  readonly peer: string | null;
  readonly msgIds: readonly string[];
  /** History numbers of direct messages to erase, of any chat. They don't count when the peer asks for the purge. */
  readonly seqs: readonly number[];
  /** Set when the peer asks for the purge. Then no message of another chat is erased. */
  readonly strict: boolean;
  /** The numbers of the chat's last messages, as `thinConversation` gives them. */
  readonly rows: readonly number[];
  /** The ids of messages that earlier steps have erased. */
  readonly before: readonly string[];
  /** The last step also deletes events of the erased messages that wait for the user's devices. */
  readonly isLast: boolean;
}

/** The index is named, since SQLite may otherwise read all of a user's messages for each list. */
const listed = (userId: string, ids: readonly string[]): Sql =>
  sql`FROM history INDEXED BY idx_hist_msg
    WHERE msgId IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND userId = ${userId}`;

const LISTED_AT_ONCE = 500;

export function purgeConversation(
  core: StoreCore,
  userId: string,
  { peer, msgIds, seqs, strict, rows, before, isLast }: ConversationPurge,
): { removed: number; msgIds: string[] } {
  // Every message that the user has sent is stored with the user as its sender. Erasing "the chat with oneself" would
  // take them all.
  if (peer === userId) throw new AppError('Избранное нельзя стереть этим запросом', { status: 400 });
  /** The ids of erased messages, which late copies must not bring back. */
  const purged = new Set<string>();
  let removed = 0;

  function erase(rows: Sql, ids: readonly string[] = []): void {
    for (const id of ids) purged.add(id);
    for (const { msgId } of core._all`DELETE ${rows} RETURNING msgId`) {
      removed++;
      if (msgId) purged.add(String(msgId));
    }
  }

  /**
   * Erases the listed messages in this chat. If the user has a message with the same id in another chat, it stays and
   * may come again there.
   */
  function eraseListed(ids: readonly string[]): void {
    if (!peer) return void erase(listed(userId, ids), ids);
    // Older copies for the user's own devices don't name their chat. They are erased when the user asks for the purge,
    // but not when the peer does.
    const ofChat = strict ? inChat(peer) : sql`(${inChat(peer)} OR ${inChat(userId)})`;
    erase(sql`${listed(userId, ids)} AND ${ofChat}`);
    const held = new Set(core._texts`SELECT msgId ${listed(userId, ids)}`);
    for (const id of ids) if (!held.has(id)) purged.add(id);
  }

  function erasePositions(positions: readonly number[]): void {
    erase(sql`FROM history WHERE seq IN (SELECT value FROM json_each(${JSON.stringify(positions)}))
      AND userId = ${userId} AND roomId IS NULL`);
  }

  return core._tx(() => {
    for (const ids of inChunks(msgIds, LISTED_AT_ONCE)) eraseListed(ids);
    const positions = [...rows, ...(strict ? [] : seqs)];
    const valid = positions.filter((seq) => seq > 0 && Number.isSafeInteger(seq));
    for (const part of inChunks(valid, LISTED_AT_ONCE)) erasePositions(part);

    journalPurged(core, userId, purged, peer);
    for (const id of before) purged.add(id);
    if (purged.size && isLast) forgetEvents(core, userId, peer, purged);
    if (removed) core.keepSeq();
    return { removed, msgIds: [...purged] };
  });
}

const ROWS_LEFT = 500;
const ROWS_A_STEP = 50;

/**
 * Erases a long chat up to its last few hundred messages, a few at a time: all at once would hold up everybody for
 * seconds. Each step gives the ids of the erased messages. At the end the numbers of the remaining ones are returned.
 */
export function* thinConversation(
  core: StoreCore,
  userId: string,
  peer: string,
  until: number,
): Generator<(string | null)[], number[]> {
  const found: Row[] = [];
  for (const [low, high] of stretches(core, userId, '>', 0)) {
    if (low > until) break;
    const rows = core._all`SELECT seq, msgId FROM history WHERE ${ofPeer(userId, peer)}
      AND seq BETWEEN ${low} AND ${Math.min(high, until)} ORDER BY seq`;
    for (const row of rows) found.push(row);
    yield [];
    while (found.length > ROWS_LEFT) {
      const some = found.splice(0, ROWS_A_STEP);
      const ids = some.map(({ msgId }) => textOrNull(msgId));
      core._tx(() => {
        for (const { seq } of some) core._run`DELETE FROM history WHERE seq = ${num(seq)}`;
        journalPurged(core, userId, ids, peer);
        core.keepSeq();
      });
      yield ids;
    }
  }
  return found.map(({ seq }) => num(seq));
}

/** Deletes waiting edits, deletions and receipts of erased messages. Devices could do nothing with them. */
function forgetEvents(
  core: StoreCore,
  userId: string,
  peer: string | null,
  purged: ReadonlySet<string>,
): void {
  const remove = (id: number) => core._run`DELETE FROM queues WHERE id = ${id}`;
  const isOfChat = (chat: unknown): boolean => !peer || !chat || chat === peer;
  const events = core._all`SELECT id, ${raw(member('rec', 'msgId'))} AS msgId, rec FROM queues
    WHERE kind IN ('edit', 'deletion') AND userId = ${userId}`;
  for (const { id, msgId, rec } of events) {
    if (!purged.has(String(msgId))) continue;
    const event = readJson<{ roomId?: string; peer?: string; envelope?: Envelope }>(rec, {});
    const { roomId, envelope } = event;
    if (isOfChat(roomId || (envelope?.from ? chatOf(userId, envelope) : event.peer))) remove(num(id));
  }

  const receipts = core._all`SELECT id, rec FROM queues WHERE kind = 'receipt' AND userId = ${userId}`;
  for (const row of receipts) {
    const receipt = readJson<{ msgIds?: unknown; from?: unknown }>(row.rec, {});
    if (!Array.isArray(receipt.msgIds) || !isOfChat(receipt.from)) continue;
    const left = receipt.msgIds.filter((id) => !purged.has(id));
    if (left.length === receipt.msgIds.length) continue;
    if (!left.length) remove(num(row.id));
    else
      core._run`UPDATE queues SET rec = ${JSON.stringify({ ...receipt, msgIds: left })}
        WHERE id = ${num(row.id)}`;
  }
}
