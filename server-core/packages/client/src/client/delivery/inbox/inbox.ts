/** Reads the inbox. All that the live link did not bring comes this way, and is handled alike. */
import { errorMessage, joined, within } from '@tarvesk/basics';
import { nextTurn } from '@tarvesk/crypto';
import { listOf, type QueueKind } from '@tarvesk/wire';
import { alarm } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { askOnce } from '../questions.ts';
import { asEdit, decodeRow, repeated } from '../rows.ts';
import type { Delivery, DeliveryMembers } from '../types.ts';
import { composition, type Processed } from './log.ts';
import { backlogPace, ROWS_PER_TURN } from './pace.ts';
import { type InboxPage, inboxPages } from './pages.ts';
import { type Queued, queueLists } from './queues.ts';

const LOGGED_ROWS = 100;
const RETRY_MS = 200;
const LEARNING_MS = 5000;
const FAILED_MS = 2000;

export function inbox(c: Client): Pick<DeliveryMembers, 'receive'> & { delivery: Pick<Delivery, 'drain'> } {
  const next = alarm();
  const pages = inboxPages(c);
  const keepPace = backlogPace(c);

  function logPage({ rows, reply, more }: InboxPage, processed: readonly Processed[]): void {
    if (rows.length === 0) return;
    const rest = more ? ', есть ещё' : '';
    const all = listOf(reply.messages).length;
    c._log(`[sync] inbox по HTTP: ${all} строк (обработано ${rows.length}), cursor→${c.cursor}${rest}`);
    if (rows.length >= LOGGED_ROWS) c._log(composition(processed, c.userId));
  }

  /** Handles an item, and skips it when that fails. It would fail each time, and nothing behind it would ever be read. */
  function take<Taken>(item: { seq: number } | { qkind: QueueKind; qid: number }, job: () => Taken) {
    try {
      return job();
    } catch (error) {
      c._log(`[sync] не разобрано и пропущено ${JSON.stringify(item)}: ${errorMessage(error)}`);
      c.delivery.track(item);
      return null;
    }
  }

  /** Takes the rows of a page. False when the link was stopped before the last one. */
  async function takeRows(page: InboxPage): Promise<boolean> {
    const processed: Processed[] = [];
    for (const row of [...page.rows, ...page.ahead]) {
      if (c.link.connection.isOver) return false;
      const { seq } = row;
      const item =
        take({ seq }, () => c.delivery.takeRow(row, { inOrder: seq <= page.end })) ?? repeated(seq);
      processed.push({ envelope: row.envelope, item });
      if (processed.length % ROWS_PER_TURN === 0) await keepPace();
    }
    // The position also passes rows that are no envelopes. A page that ends with them would be asked for again and again.
    c.delivery.position.advance(page.end);
    if (page.end > 0) c.delivery.track({ seq: page.end });
    logPage(page, processed);
    return true;
  }

  function takeQueued({ kind, qid, event, edit }: Queued): void {
    if (edit) c.delivery.takeEdit(edit, qid);
    // A malformed record is confirmed like any other, or the homeserver would send it for ever.
    else if (!event) c.delivery.track({ qkind: kind, qid });
    if (!event) return;
    const { seq } = event;
    const p = askOnce(c, kind, qid, () => c.delivery.ingest(event));
    c.delivery.track({ seq, qkind: kind, qid, p });
  }

  /**
   * Takes the queues of a reply. False when one has more than the reply holds: the rest comes once these items are
   * acknowledged.
   */
  async function takeQueues({ reply, mark }: InboxPage): Promise<boolean> {
    const lists = queueLists(c, reply);
    let taken = 0;
    for (const { kind, items, isWhole } of lists) {
      for (const item of items) {
        take({ qkind: kind, qid: item.qid }, () => takeQueued(item));
        if (++taken % ROWS_PER_TURN === 0) await keepPace();
      }
      if (isWhole) c.delivery.gaps.close(kind, mark);
      else c.delivery.gaps.open(kind);
    }
    return lists.every(({ isWhole }) => isWhole);
  }

  /** Reads a page of the inbox. False when it was the last one. */
  async function drainPage(): Promise<boolean> {
    const page = await pages.page(c.cursor);
    // Keys of unknown senders are asked for, but not waited for: a sender's homeserver may be silent.
    void pages.learnSenders([...page.rows, ...page.ahead]);
    // A live message must not overtake those that are still in the inbox.
    if (page.more) c.delivery.gaps.open('feed');
    if (!(await takeRows(page))) return false;
    const isWhole = await takeQueues(page);
    if (!page.more) c.delivery.gaps.close('feed', page.mark);
    // These items have to be confirmed first, or the next reply would bring them again.
    if (!isWhole && !page.more) await c.delivery.commits.saved();
    return page.more;
  }

  return {
    async receive() {
      const page = await pages.page(c.cursor);
      // Waits for keys of unknown senders. A host that reads the inbox by itself may have no live link that shows such
      // messages later.
      await within(LEARNING_MS, pages.learnSenders(page.rows));
      const known = new Set<string | null>();
      const processed: Processed[] = [];
      for (const row of page.rows) {
        const { envelope, seq } = row;
        c.delivery.position.advance(seq);
        const key = c.envelopes.seenKey(envelope);
        const isRepeat = c.envelopes.isSeen(envelope) || (key !== null && known.has(key));
        const item = isRepeat ? repeated(seq) : decodeRow(c, row);
        c.calls.judge(item);
        if (item.error) item._env = envelope;
        else known.add(key);
        c.messages.confirm(item);
        processed.push({ envelope, item });
        if (processed.length % ROWS_PER_TURN === 0) await nextTurn();
      }
      c.delivery.position.advance(page.end);
      if (page.more) c.delivery.gaps.open('feed');
      else c.delivery.gaps.close('feed', page.mark);
      logPage(page, processed);

      const queued = queueLists(c, page.reply).flatMap(({ items }) =>
        items.flatMap(({ kind, qid, event, edit }) => {
          const item = edit ? asEdit(c, c.inbound.decode(edit)) : event;
          return item ? [Object.assign(item, { _q: [kind, qid] }, edit && item.error && { _env: edit })] : [];
        }),
      );
      const events = [...processed.map(({ item }) => item), ...queued];
      // The same reply may delete a message that it also brings or edits. Such events are dropped.
      for (const event of events) if (!event._ignore && !c.delivery.admit(event)) event._ignore = true;
      return events;
    },

    delivery: {
      drain: joined(async () => {
        // Without a host that listens, messages would be confirmed and shown to nobody.
        if (!c.link.onEvent || c.link.connection.isOver) return;
        next.stop();
        let pauseMs = FAILED_MS;
        try {
          // A new login first learns where the feed ends, if its connect got no answer. Otherwise it would read the
          // account's whole past.
          if (c.delivery.position.isFreshLogin) await c.link.prepareLogin();
          pauseMs = (await drainPage()) ? 0 : RETRY_MS;
        } catch {
          // The line is down. The polls ask again.
        }
        if (c.delivery.gaps.hasAny && !c.link.connection.isOver)
          next.set(pauseMs, () => c.delivery.drain(), { keepAlive: true });
      }),
    },
  };
}
