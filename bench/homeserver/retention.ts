/** Direct messages while a million old ones are deleted, and what becomes of the space. */
import type { Store } from '@tarvesk/server';
import { type BenchRow, beside, besideRounds } from '../row.ts';
import { addHistory, prepare, rateOf } from './messages.ts';
import { type Program, startHomeserver, temporaryFolder, withStore } from './process.ts';

const ROWS = 1_000_000;
const FEWER_ROWS = 100_000;
const ROUNDS = 5;
const OLD_PEER = 'old:bench.test';

const numberFrom = (store: Store, sql: string): number =>
  Number(Object.values(store._once(sql).get() ?? {})[0]);
const oldRows = (store: Store): number =>
  numberFrom(store, 'SELECT count(*) FROM history WHERE at < 1750000000000');

/** Deletes by age and writes as much again. */
function reuseOfSpace(): BenchRow {
  const { folder, remove } = temporaryFolder();
  try {
    return withStore(folder, (store) => {
      const pages = () => numberFrom(store, 'PRAGMA page_count');
      const userIds = Array.from({ length: 200 }, (_, index) => `user${index}:bench.test`);
      addHistory(store, userIds, FEWER_ROWS);
      const floor = pages();
      for (const userId of userIds) store.setDmRetention(userId, OLD_PEER, { ttl: '1d', owner: userId });
      let deleted = 0;
      for (const count of store.pruneChats(() => 86_400)) deleted += count;
      if (deleted !== FEWER_ROWS) throw new Error(`${deleted} rows were deleted`);
      // As a month later, when the journal of deleted ids is forgotten too.
      for (const _forgotten of store.prunePurged(-1));
      addHistory(store, userIds, FEWER_ROWS);
      const name = 'database after as many new messages as were deleted';
      return beside(name, 'pages', pages(), floor, '<= 1.1');
    });
  } finally {
    remove();
  }
}

export async function run(): Promise<BenchRow[]> {
  const [quiet, busy] = [temporaryFolder(), temporaryFolder()];
  const programs: Program[] = [];
  try {
    const quietPairs = prepare(quiet.folder, ROWS);
    const busyPairs = prepare(busy.folder, ROWS);
    const recipients = busyPairs.map(({ recipient }) => recipient.userId);
    withStore(busy.folder, (store) => {
      for (const userId of recipients) store.setDmRetention(userId, OLD_PEER, { ttl: '1d', owner: userId });
    });

    const resting = await startHomeserver(quiet.folder);
    const deleting = await startHomeserver(busy.folder);
    programs.push(resting, deleting);
    const rates = { resting: [] as number[], deleting: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      rates.resting.push(await rateOf(resting, quietPairs));
      rates.deleting.push(await rateOf(deleting, busyPairs));
    }
    for (const program of programs.splice(0)) await program.stop();

    const gone = ROWS - withStore(busy.folder, oldRows);
    if (gone === 0 || gone === ROWS) throw new Error(`${gone} rows were deleted during the measurement`);
    const { deleting: values, resting: floors } = rates;
    return [
      besideRounds('direct messages while old ones are deleted', '/s', values, floors, '>= 0.8'),
      reuseOfSpace(),
    ];
  } finally {
    for (const program of programs) await program.stop();
    for (const { remove } of [quiet, busy]) remove();
  }
}
