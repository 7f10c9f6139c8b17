/** The time from the start of a homeserver to its first answer, with a long history and with an empty store. */
import { type BenchRow, beside, inTurn } from '../row.ts';
import { addHistory } from './messages.ts';
import { startHomeserver, temporaryFolder, withStore } from './process.ts';

const ROWS = 1_000_000;
const ROUNDS = 3;

async function millisecondsToStart(folder: string): Promise<number> {
  const start = performance.now();
  const program = await startHomeserver(folder);
  const time = performance.now() - start;
  await program.stop();
  return time;
}

export async function run(): Promise<BenchRow[]> {
  const [empty, full] = [temporaryFolder(), temporaryFolder()];
  const users = Array.from({ length: 200 }, (_, index) => `user${index}:bench.test`);
  withStore(full, (store) => addHistory(store, users, ROWS));
  const times = await inTurn(ROUNDS, {
    empty: () => millisecondsToStart(empty),
    full: () => millisecondsToStart(full),
  });
  return [beside('start with 1,000,000 stored rows', 'ms', times.full, times.empty, 'under 1000 ms more')];
}
