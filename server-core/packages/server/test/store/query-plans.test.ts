import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inboxFeed } from '../../src/messages/inbox-feed.ts';
import { Store } from '../../src/store/index.ts';

const ANN = 'ann:x.org';
/** Finds queries that read all rows. A range over the numbers of all users does that as well. */
const walksAll = (step: string): boolean =>
  /^SCAN (?!json_each)/.test(step) || /USING INTEGER PRIMARY KEY \(rowid[<>]/.test(step);

const planOf = (store: Store, text: string): string[] =>
  store.database
    .once(`EXPLAIN QUERY PLAN ${text}`)
    .all()
    .map((row) => String(row.detail));

test('no read on the way of a message walks a large table', async () => {
  const store = new Store();
  const atStart = new Set(store.database.preparedTexts());
  const envelope = { to: ANN, from: 'bob:x.org', msgId: 'm', toDevice: 'd' };

  store.putToken('t'.repeat(64), ANN);
  store.getToken('t'.repeat(64));
  store.heldCopies(ANN, envelope);
  store.appendHistory(ANN, { envelope });
  store.hasMessageAnyDevice(ANN, 'm');
  store.msgSeqByDevice(ANN, 'm');
  store.findMessage('m');
  store.editMessage(ANN, { envelope });
  for (const device of [null, 'd']) {
    store.historyTextSince(ANN, 0, device);
    store.hasHistorySince(ANN, 0, device);
    for (const roomId of [null, 'r']) await store.historyPage(ANN, { roomId, deviceId: device });
    for (const peer of [null, 'p']) await store.historyPage(ANN, { peer, around: 'm', deviceId: device });
  }
  await store.historyForRoom(ANN, 'r');
  store.historyHeadAt(ANN, 1);
  store.pushReceipt(ANN, {});
  store.pushEdit(ANN, { msgId: 'm' });
  store.drainQueues(ANN, 'd');
  inboxFeed(store, ANN);
  for (const device of [null, 'd']) store.historyAhead(ANN, 0, device);
  store.archiveChanges(ANN);
  store.archivePage(ANN, 'c');
  store.takeAway(ANN, 'm', 'bob:x.org');
  store.takeAway(ANN, 'm', 'x.org', ANN);
  store.holdersOf('m', 'r', ANN);
  store.thinConversation(ANN, 'p', 1).next();
  store.deleteConversation(ANN, 'p', ['m'], [1]);
  store.deleteConversation(ANN, 'p', ['m'], [], { strict: true });
  store.roomIdsOf(ANN);
  store.channelHead('r');
  store.channelPageR('r', { afterR: 1, sinceAt: 1 });
  store.channelPageR('r', {});
  store.channelNumbers('r', { changedSince: 1 });
  store.channelHistory('r');
  store.channelHistoryBefore('r', 0);
  store.commentsPage('r', 'm');

  const texts = store.database.preparedTexts().filter((text) => !atStart.has(text));
  assert.ok(texts.length > 40);
  const walks = texts.flatMap((text) =>
    planOf(store, text)
      .filter(walksAll)
      .map((step) => `${step}: ${text}`),
  );
  assert.deepEqual(walks, []);
});

test('what must look at all of a user’s rows reads an index in place of their texts', async () => {
  const store = new Store();
  for (const [read, index] of [
    [() => store.dmPeers(ANN), 'COVERING INDEX idx_hist_chats'],
    [() => store.hasHistorySince(ANN, 0, 'new'), 'COVERING INDEX idx_hist_chats'],
    [() => store.archiveSizes(ANN).next(), 'INDEX idx_arch_live (userId=? AND <expr>=? AND useq>?)'],
    [() => store.heldCopies(ANN, { to: ANN, from: ANN, msgId: 'm' }), 'purged_1 (userId=? AND msgId=?)'],
    [() => store.nextScheduled(ANN, 1, []), 'INDEX idx_sched_user (userId=?)'],
    [() => store.listedChunks('held', { before: 1 }), 'INDEX idx_cold_list (list=? AND at<?)'],
  ] as const) {
    await read();
    const plan = planOf(store, store.database.preparedTexts().at(-1) ?? '').join();
    assert.ok(plan.includes(index), plan);
  }
});
