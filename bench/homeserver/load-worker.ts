/** One thread of the load: senders that post, recipients that listen and confirm. */
import { parentPort, workerData } from 'node:worker_threads';
import { WebSocket } from 'ws';
import { HttpLine } from './http-line.ts';
import type { LoadResult, LoadTask, Pair } from './load.ts';

/**
 * Opens a WebSocket and a confirming HTTP connection for each recipient, then a posting connection
 * for each sender, and only then sets `started`, from which all timing runs. Each sender has one
 * post under way at a time, while the listeners count what arrives. Both sides add to the one
 * `result`, which goes to the parent thread after the last sender has ended.
 */
const CONFIRM_EVERY = 50;
const { port, recipientPort = port, pairs, seconds, warmUpSeconds, rate, text, id } = workerData as LoadTask;
const result: LoadResult = { answered: 0, received: 0, delays: [] };
let started = 0;
const elapsed = () => (performance.now() - started) / 1000;
/**
 * Until the senders begin, `started` is 0 and `elapsed()` means nothing, hence the first test.
 * With 1 second of warm-up and 2 of measuring, this holds from second 1 to second 3.
 */
const counting = () => started > 0 && elapsed() > warmUpSeconds && !over();
const over = () => elapsed() > warmUpSeconds + seconds;

async function listen({ userId, token }: Pair['recipient']): Promise<{ close(): void }> {
  const line = await HttpLine.open(recipientPort, token);
  // The recipient claims to have all messages. The homeserver still pushes those that the device hasn't confirmed.
  const since = String(Number.MAX_SAFE_INTEGER);
  const query = new URLSearchParams({ token, device: 'bench', ack: '1', since, user: userId });
  const url = `ws://127.0.0.1:${recipientPort}/_tarvesk/ws?${query}`;
  const socket = new WebSocket(url, { perMessageDeflate: false, skipUTF8Validation: true });
  let waiting = 0;
  socket.on('message', (data: Buffer) => {
    const frame = data.toString('latin1');
    if (!frame.startsWith('{"type":"message"')) return;
    if (counting()) {
      result.received++;
      // The sender wrote `at` from the same clock, as both ends of a pair live in this thread.
      const at = Number(/"at":([\d.]+)/.exec(frame)?.[1]);
      if (rate) result.delays.push(performance.timeOrigin + performance.now() - at);
    }
    // Frames 50, 100, 150 and so on get past this line, also outside the measured time.
    if (++waiting % CONFIRM_EVERY) return;
    const seq = Number(/"seq":(\d+)/.exec(frame)?.[1]);
    if (seq) void line.post('/_tarvesk/client/v1/ack', JSON.stringify({ device: 'bench', seq }));
  });
  await new Promise((open, fail) => socket.once('open', open).once('error', fail));
  return {
    close() {
      // This drops a confirmation that is still unanswered, so that its promise doesn't reject
      // unhandled.
      line.close();
      socket.terminate();
    },
  };
}

async function send({ sender, recipient }: Pair, line: HttpLine, index: number): Promise<void> {
  const pause = rate ? 1000 / rate : 0;
  // Spreads the senders over one pause. With 4 messages a second and 40 pairs, the pause is 250 ms
  // and pair 10 is shifted by 62.5 ms, so its first post is due at 312.5 ms.
  let next = started + pause * (index / pairs.length);
  for (let count = 0; !over(); count++) {
    if (pause) {
      next += pause;
      // `next` grows by a fixed step, not from the last answer, so a sender that fell behind posts
      // without waiting until it has caught up.
      await new Promise((turn) => setTimeout(turn, Math.max(0, next - performance.now())));
    }
    // Pair, count and thread make 16 hex digits: pair 3, message 10 and thread `0002` give
    // `00030000000a0002`.
    const msgId = `${index.toString(16).padStart(4, '0')}${count.toString(16).padStart(8, '0')}${id}`;
    const at = performance.timeOrigin + performance.now();
    const envelope = { to: recipient.userId, from: sender.userId, msgId, kind: 'ek', at, ct: text };
    await line.post('/_tarvesk/client/v1/send', JSON.stringify(envelope));
    if (counting()) result.answered++;
  }
}

const recipients = await Promise.all(pairs.map(({ recipient }) => listen(recipient)));
const lines = await Promise.all(pairs.map(({ sender }) => HttpLine.open(port, sender.token)));
started = performance.now();
await Promise.all(
  pairs.map((pair, index) => {
    const line = lines[index];
    return line && send(pair, line, index);
  }),
);
for (const open of [...recipients, ...lines]) open.close();
parentPort?.postMessage(result);
