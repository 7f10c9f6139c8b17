/** A fresh login shows the newest rows and goes on from the head of the feed, instead of replaying all of it. */
import { joined } from '@tarvesk/basics';
import { mayPassLater, numberOr } from '@tarvesk/wire';
import { storedRows } from '../chats/history.ts';
import { readAside } from '../delivery/inbox/pages.ts';
import type { Client } from '../types/client.ts';
import type { FeedRow } from '../types/envelope.ts';
import type { LiveLink } from './types.ts';

const NEWEST_ROWS = 60;

export function freshLogin(c: Client): Pick<LiveLink, 'prepareLogin'> {
  let areErasuresKnown = false;

  async function newestRows(head: number): Promise<FeedRow[]> {
    try {
      return (await storedRows(c, head + 1, { limit: NEWEST_ROWS })).sort((a, b) => a.seq - b.seq);
    } catch (error) {
      if (mayPassLater(error)) throw error;
      return [];
    }
  }

  async function startAtHead(): Promise<void> {
    // The newest messages open only with the account's epoch keys, so those are restored first.
    await c.duties.do('epochKeys');
    const head = numberOr((await readAside(c, { since: 0, limit: 1 })).head, 0);
    if (head <= 0) {
      c.delivery.position.startAt(0);
      return;
    }
    const rows = await newestRows(head);
    const [isOutlived] = await Promise.all([c.rooms.outlivedIn(rows), c.epoch.findKeys(rows)]);
    // The host has disconnected meanwhile. A later connect begins anew.
    if (c.link.connection.isOver) return;
    c.delivery.position.startAt(head);
    // A message that can't be opened yet waits like any other.
    for (const row of rows) c.delivery.takeRow(row, { history: true, isOutlived });
    c.delivery.track({ seq: head });
    c._log(`[sync] свежий вход: голова ленты ${head}, cursor/ack = ${head}`);
  }

  const prepareLogin = joined(async () => {
    if (!areErasuresKnown) {
      // Erased chats are known before any message is read, or they would come back. Without an answer the next connect asks
      // again.
      const known = await Promise.all([c.loadPurges(), c.loadDmRetention()]);
      areErasuresKnown = known.every(Boolean);
    }
    if (c.link.connection.isOver || !c.delivery.position.isFreshLogin) return;
    // Without an answer the next connect or inbox reading asks again.
    await startAtHead().catch(() => {});
  });

  return { prepareLogin };
}
