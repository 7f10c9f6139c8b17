/** Direct messages while a million old ones are deleted, and what becomes of the space. */
import type { Store } from '@tarvesk/server';
import { type BenchRow, beside, inTurn } from '../row.ts';
import { HttpLine } from './http-line.ts';
import { addHistory, prepare, rateOf } from './messages.ts';
import { startHomeserver, temporaryFolder, withStore } from './process.ts';

const ROWS = 1_000_000;
const FEWER_ROWS = 100_000;
const ROUNDS = 5;
const OLD_PEER = 'old:bench.test';

const numberFrom = (store: Store, sql: string): number =>
  Number(Object.values(store._once(sql).get() ?? {})[0]);
const oldRows = (store: Store): number =>
  numberFrom(store, 'SELECT count(*) FROM history WHERE at < 1750000000000');

/** Deletes old messages and writes as many new ones, which should fill the same space. */
const reuseOfSpace = (): BenchRow =>
  withStore(temporaryFolder(), (store) => {
    const pages = () => numberFrom(store, 'PRAGMA page_count');
    const userIds = Array.from({ length: 200 }, (_, index) => `user${index}:bench.test`);
    addHistory(store, userIds, FEWER_ROWS);
    const floor = pages();
    for (const userId of userIds) store.setDmRetention(userId, OLD_PEER, { ttl: '1d', owner: userId });
    let deleted = 0;
    for (const count of store.pruneChats(() => 86_400)) deleted += count;
    if (deleted !== FEWER_ROWS) throw new Error(`${deleted} rows were deleted`);
    // The ids of deleted messages are forgotten as well, as happens a month later.
    for (const _forgotten of store.prunePurged(-1));
    addHistory(store, userIds, FEWER_ROWS);
    const name = 'database after as many new messages as were deleted';
    return beside(name, 'pages', pages(), floor, '<= 1.1');
  });

export async function run(): Promise<BenchRow[]> {
  const [quiet, busy] = [temporaryFolder(), temporaryFolder()];
  const quietPairs = prepare(quiet, ROWS);
  const busyPairs = prepare(busy, ROWS);
  const recipients = busyPairs.map(({ recipient }) => recipient);
  const admin = recipients[0] ?? { userId: '', token: '' };
  withStore(busy, (store) => {
    for (const { userId } of recipients) store.setDmRetention(userId, OLD_PEER, { ttl: '1d', owner: userId });
    store.setAdmin(admin.userId, true);
  });

  const resting = await startHomeserver(quiet);
  const deleting = await startHomeserver(busy);
  // This request begins the deletion at once. By itself it would begin after ten minutes.
  const line = await HttpLine.open(deleting.port, admin.token);
  await line.post('/_tarvesk/client/v1/admin/storage', '{}');
  line.close();
  const rates = await inTurn(ROUNDS, {
    resting: () => rateOf(resting, quietPairs),
    deleting: () => rateOf(deleting, busyPairs),
  });
  for (const program of [resting, deleting]) await program.stop();

  const gone = ROWS - withStore(busy, oldRows);
  if (gone === 0 || gone === ROWS) throw new Error(`${gone} rows were deleted during the measurement`);
  return [
    beside('direct messages while old ones are deleted', '/s', rates.deleting, rates.resting, '>= 0.8'),
    reuseOfSpace(),
  ];
}
