/** Erasing one user's copies of a conversation, with all that would bring them back. */
import { AppError, inChunks } from '@tarvesk/basics';
import type { Row, SQLInputValue } from '@tarvesk/platform';
import { textsOf } from '@tarvesk/wire';
import { num, readJson, type StoreCore, textOrNull } from '../database/core.ts';
import { MAYBE_OF_PEER, OF_PEER } from './copies.ts';
import { member } from './envelope-fields.ts';
import { journalPurged } from './purge-journal.ts';

export interface ConversationPurge {
  readonly peer: string | null;
  readonly msgIds: readonly unknown[];
  /** Positions of direct messages, whichever chat they are of. Not for a purge that the peer asked for. */
  readonly seqs: readonly unknown[];
  /** The peer asked for it: it reaches nothing but that very chat. */
  readonly strict: boolean;
  /** The last position of the chat that goes. */
  readonly until: number;
  /** What earlier steps have erased of it. */
  readonly before: readonly string[];
  /** The last step looks through what waits for the user's devices. */
  readonly isLast: boolean;
}

/** The planner is told the way: without statistics it may walk all of a user's rows for each list. */
const LISTED =
  'FROM history INDEXED BY idx_hist_msg WHERE msgId IN (SELECT value FROM json_each(?)) AND userId = ?';

const LISTED_AT_ONCE = 500;

export function purgeConversation(
  core: StoreCore,
  userId: string,
  { peer, msgIds, seqs, strict, until, before, isLast }: ConversationPurge,
): { removed: number; msgIds: string[] } {
  // The user's own copies of every chat name the user as their sender.
  if (peer === userId) throw new AppError('Избранное нельзя стереть этим запросом', { status: 400 });
  /** These ids must not come back. */
  const purged = new Set<string>();
  let removed = 0;

  function erase(rows: string, ...values: SQLInputValue[]): void {
    for (const { msgId } of core._p(`DELETE ${rows} RETURNING msgId`).all(...values) as Row[]) {
      removed++;
      if (msgId) purged.add(String(msgId));
    }
  }

  function eraseListed(ids: readonly string[]): void {
    erase(LISTED, JSON.stringify(ids), userId);
    for (const id of ids) purged.add(id);
  }

  /** A listed message that the user holds in another chat stays, and may come again there. */
  function eraseListedInChat(ids: readonly string[]): void {
    const list = JSON.stringify(ids);
    erase(`${LISTED} AND ${MAYBE_OF_PEER}`, list, userId, userId, peer, peer, userId);
    const held = new Set(
      core
        ._p(`SELECT msgId ${LISTED}`)
        .all(list, userId)
        .map((row) => row.msgId),
    );
    for (const id of ids) if (!held.has(id)) purged.add(id);
  }

  function erasePositions(positions: readonly number[]): void {
    erase(
      'FROM history WHERE seq IN (SELECT value FROM json_each(?)) AND userId = ? AND roomId IS NULL',
      JSON.stringify(positions),
      userId,
    );
  }

  return core._tx(() => {
    if (peer) erase(`FROM history WHERE ${OF_PEER} AND seq <= ?`, userId, peer, peer, until);
    for (const ids of inChunks(textsOf(msgIds), LISTED_AT_ONCE))
      (strict ? eraseListedInChat : eraseListed)(ids);
    const positions = strict ? [] : seqs.map((seq) => Math.floor(Number(seq)));
    const valid = positions.filter((seq) => seq > 0 && Number.isSafeInteger(seq));
    for (const part of inChunks(valid, LISTED_AT_ONCE)) erasePositions(part);

    journalPurged(core, userId, purged);
    for (const id of before) purged.add(id);
    if (purged.size && isLast) forgetEvents(core, userId, purged);
    if (removed) core.keepSeq();
    return { removed, msgIds: [...purged] };
  });
}

const ROWS_AT_ONCE = 500;
const ROWS_A_STEP = 50;

/**
 * Erases a long chat but for its last few hundred copies, some at each step, and gives the id of each. At one stroke it
 * would hold up everybody for seconds.
 */
export function* thinConversation(
  core: StoreCore,
  userId: string,
  peer: string,
  until: number,
): Generator<(string | null)[]> {
  const oldest = core._p(
    `SELECT seq, msgId FROM history WHERE ${OF_PEER} AND seq > ? AND seq <= ? ORDER BY seq LIMIT ${ROWS_AT_ONCE}`,
  );
  const remove = core._p('DELETE FROM history WHERE seq = ?');
  for (let after = 0; ; ) {
    const rows = oldest.all(userId, peer, peer, after, until);
    if (rows.length < ROWS_AT_ONCE) return;
    for (const some of inChunks(rows, ROWS_A_STEP)) {
      const ids = some.map(({ msgId }) => textOrNull(msgId));
      core._tx(() => {
        for (const { seq } of some) remove.run(num(seq));
        journalPurged(core, userId, ids);
        core.keepSeq();
      });
      yield ids;
    }
    after = num(rows.at(-1)?.seq);
  }
}

/** Waiting edits, deletions and receipts of purged messages would only bring up what is gone. */
function forgetEvents(core: StoreCore, userId: string, purged: ReadonlySet<string>): void {
  const remove = core._p('DELETE FROM queues WHERE id = ?');
  const events = core
    ._p(
      `SELECT id, ${member('rec', 'msgId')} AS msgId FROM queues WHERE kind IN ('edit', 'deletion') AND userId = ?`,
    )
    .all(userId);
  for (const { id, msgId } of events) if (purged.has(String(msgId))) remove.run(num(id));

  const receipts = core._all`SELECT id, rec FROM queues WHERE kind = 'receipt' AND userId = ${userId}`;
  for (const row of receipts) {
    const receipt = readJson<{ msgIds?: unknown }>(row.rec, {});
    if (!Array.isArray(receipt.msgIds)) continue;
    const left = receipt.msgIds.filter((id) => !purged.has(id));
    if (left.length === receipt.msgIds.length) continue;
    if (!left.length) remove.run(num(row.id));
    else
      core._run`UPDATE queues SET rec = ${JSON.stringify({ ...receipt, msgIds: left })}
        WHERE id = ${num(row.id)}`;
  }
}
