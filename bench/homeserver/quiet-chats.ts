/** How long others wait while somebody with a million stored copies opens chats that have long been quiet. */
import { type BenchRow, beside, inTurn, millisecondsOf } from '../row.ts';
import { HttpLine } from './http-line.ts';
import { addUsers, startHomeserver, temporaryFolder, type User, withStore } from './process.ts';

const COPIES = 1_000_000;
const OPENED_AT_ONCE = 20;
const MESSAGES = 50;
const ROUNDS = 3;

export async function run(): Promise<BenchRow[]> {
  const folder = temporaryFolder();
  const [ann, bob, eve] = withStore(folder, (store) => {
    const users = addUsers(store, 3) as [User, User, User];
    const [{ userId: to }, { userId: quiet }] = users;
    store._tx(() => {
      for (let copy = 0; copy < COPIES; copy++) {
        // Copies 0 to 99 come from the quiet peer, and the other 999,900 are spread over 100 busy
        // senders: copy 250 comes from `busy50`. The quiet chat's copies are therefore written
        // before all the others.
        const from = copy < 100 ? quiet : `busy${copy % 100}:bench.test`;
        store.appendHistory(to, { envelope: { to, from, msgId: `old${copy}`, ct: 'c'.repeat(150) } });
      }
    });
    return users;
  });
  const { port } = await startHomeserver(folder);
  const line = await HttpLine.open(port, eve.token);

  // Counts on across all rounds, so that no two messages share a `msgId`.
  let sent = 0;
  // Sends one message at a time and keeps the longest wait. At least 50 are sent, and more follow
  // until `isOver` answers true, so a slow opening is covered to its end.
  async function worstSend(isOver: () => boolean): Promise<number> {
    let worst = 0;
    for (let count = 0; count < MESSAGES || !isOver(); count++) {
      const envelope = { to: bob.userId, from: eve.userId, msgId: `new${sent++}`, kind: 'ek', ct: 'c' };
      const send = () => line.post('/_tarvesk/client/v1/send', JSON.stringify(envelope));
      worst = Math.max(worst, await millisecondsOf(send));
    }
    return worst;
  }

  async function besidePages(): Promise<number> {
    let open = OPENED_AT_ONCE;
    // All 20 requests start here, before the first message is sent. Each lowers `open` only once
    // its page has been read and counted.
    const pages = Array.from({ length: OPENED_AT_ONCE }, async () => {
      const url = `http://127.0.0.1:${port}/_tarvesk/client/v1/history?page=1&peer=${bob.userId}`;
      const answer = await fetch(url, { headers: { authorization: `Bearer ${ann.token}` } });
      const { messages } = (await answer.json()) as { messages: unknown[] };
      if (messages.length !== 40) throw new Error(`a page of ${messages.length} messages`);
      open--;
    });
    const worst = await worstSend(() => open === 0);
    await Promise.all(pages);
    return worst;
  }

  // The 1 at the end asks for a warm-up round, whose figures are dropped.
  const { busy, resting } = await inTurn(
    ROUNDS,
    { busy: besidePages, resting: () => worstSend(() => true) },
    1,
  );
  line.close();
  return [beside('slowest message while 20 quiet chats are opened', 'ms', busy, resting, '100 ms')];
}
