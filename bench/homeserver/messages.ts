/** Direct messages: stored, pushed to an open socket and confirmed; their delay, and what they cost on disk. */
import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import type { Store } from '@tarvesk/server';
import { listen } from '../../tests/ports.ts';
import { type BenchRow, beside, inTurn, median, millisecondsOf, percentile } from '../row.ts';
import { type Pair, pairUp, putLoad } from './load.ts';
import {
  addUsers,
  bytesWritten,
  type Program,
  startBare,
  startHomeserver,
  temporaryFolder,
  withStore,
} from './process.ts';

const SENDERS = 200;
const ROUNDS = 5;
const FEW_ROWS = 10_000;
const MANY_ROWS = 1_000_000;
/** The ciphertext of a short text, as the client library pads and encodes it. */
const TEXT = 'c'.repeat(700);
const ROUND = { seconds: 2, warmUpSeconds: 1, text: TEXT };

/** Adds old messages, spread over the recipients, as they gather over the years. */
export function addHistory(store: Store, userIds: readonly string[], rows: number): void {
  const envelope = JSON.stringify({ kind: 'ek', from: 'old:bench.test', ct: 'c'.repeat(150) });
  const insert = store._p(
    'INSERT INTO history (seq, userId, at, roomId, msgId, toDevice, envelope) VALUES (?, ?, ?, NULL, ?, NULL, ?)',
  );
  store._tx(() => {
    for (let row = 0; row < rows; row++) {
      const msgId = (BigInt.asUintN(64, BigInt(row + 1) * 0x9e3779b97f4a7c15n) | 1n)
        .toString(16)
        .padStart(16, '0');
      insert.run(
        store.nextSeq(),
        userIds[row % userIds.length] ?? '',
        1_700_000_000_000 + row,
        msgId,
        envelope,
      );
    }
    store.keepSeq();
  });
}

export function prepare(folder: string, rows: number): Pair[] {
  return withStore(folder, (store) => {
    const users = addUsers(store, SENDERS * 2);
    const recipients = users.slice(SENDERS);
    addHistory(
      store,
      recipients.map(({ userId }) => userId),
      rows,
    );
    for (const { userId } of recipients) store.ackDevice(userId, 'bench', store.seq);
    return pairUp(users.slice(0, SENDERS), recipients);
  });
}

export const rateOf = async ({ port }: Program, pairs: readonly Pair[]): Promise<number> =>
  (await putLoad({ port, pairs, ...ROUND })).received / ROUND.seconds;

async function loopbackRoundTrip(): Promise<number> {
  const echo = createServer((socket) => socket.setNoDelay().pipe(socket));
  const socket = connect(await listen(echo), '127.0.0.1').setNoDelay();
  const { times } = await inTurn(500, {
    times: () =>
      millisecondsOf(() => {
        socket.write(TEXT);
        return once(socket, 'data');
      }),
  });
  socket.destroy();
  echo.close();
  return percentile(times, 0.99);
}

export async function run(): Promise<BenchRow[]> {
  const [few, many, bare] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  const [fewPairs, manyPairs] = [prepare(few, FEW_ROWS), prepare(many, MANY_ROWS)];
  const small = await startHomeserver(few);
  const large = await startHomeserver(many);
  const DATABASE = join(bare, 'floor.sqlite');
  const floor = await startBare(new URL('floor.ts', import.meta.url), { DATABASE });
  const rates = await inTurn(ROUNDS, {
    floor: () => rateOf(floor, fewPairs),
    small: () => rateOf(small, fewPairs),
    large: () => rateOf(large, manyPairs),
  });

  const before = bytesWritten(small);
  const half = { ...ROUND, port: small.port, pairs: fewPairs, rate: median(rates.small) / 2 / SENDERS };
  const calm = await putLoad(half);
  const written = (bytesWritten(small) ?? 0) - (before ?? 0);
  const stored = (calm.answered / ROUND.seconds) * (ROUND.seconds + ROUND.warmUpSeconds);
  const delay = percentile(calm.delays, 0.99);
  return [
    // The floor only stores and pushes: it checks no logins, blocks or repeats, and keeps no positions of devices.
    beside('direct messages', '/s', rates.small, rates.floor, '>= 0.6'),
    beside('the same with 1,000,000 stored rows', '/s', rates.large, rates.small, '>= 0.9'),
    beside('delay at half that rate, p99', 'ms', delay, await loopbackRoundTrip(), 'value < 25 ms'),
    // Each message changes a whole page of the index over message ids, since those are random.
    beside('written to disk for each message', 'bytes', written / stored, TEXT.length + 150, '<= 20'),
  ];
}
