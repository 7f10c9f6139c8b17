/** One thread of the load: senders that post, recipients that listen and confirm. */
import { Agent, request } from 'node:http';
import { parentPort, workerData } from 'node:worker_threads';
import { WebSocket } from 'ws';
import type { LoadResult, LoadTask } from './load.ts';

const CONFIRM_EVERY = 50;
const { port, recipientPort = port, pairs, seconds, warmUpSeconds, rate, text } = workerData as LoadTask;
const agent = new Agent({ keepAlive: true, maxSockets: Number.POSITIVE_INFINITY });
const result: LoadResult = { answered: 0, received: 0, delays: [] };
const started = performance.now();
const counting = () => performance.now() - started > warmUpSeconds * 1000;
const over = () => performance.now() - started > (warmUpSeconds + seconds) * 1000;

const post = (port: number, path: string, token: string, body: string): Promise<void> =>
  new Promise((done, fail) => {
    const headers = { authorization: `Bearer ${token}`, 'content-length': Buffer.byteLength(body) };
    const sent = request({ port, host: '127.0.0.1', method: 'POST', path, headers, agent }, (response) => {
      if (response.statusCode !== 200) fail(new Error(`${path}: ${response.statusCode}`));
      response.on('end', done).resume();
    });
    sent.on('error', fail).end(body);
  });

function confirm(token: string, seq: number): void {
  post(recipientPort, '/_tarvesk/client/v1/ack', token, JSON.stringify({ device: 'bench', seq })).catch(
    (error) => {
      // The last ones are cut off when the time is over.
      if (!over()) throw error;
    },
  );
}

function listen({ userId, token }: LoadTask['pairs'][number]['recipient']): Promise<WebSocket> {
  // The server starts from what the device has confirmed, whatever it claims to hold beyond that.
  const since = String(Number.MAX_SAFE_INTEGER);
  const query = new URLSearchParams({ token, device: 'bench', ack: '1', since, user: userId });
  const socket = new WebSocket(`ws://127.0.0.1:${recipientPort}/_tarvesk/ws?${query}`, {
    perMessageDeflate: false,
  });
  let waiting = 0;
  socket.on('message', (data: Buffer) => {
    const frame = JSON.parse(data.toString()) as { type: string; seq?: number; envelope?: { at: number } };
    if (frame.type !== 'message' || !frame.envelope) return;
    if (counting() && !over()) {
      result.received++;
      if (rate) result.delays.push(performance.timeOrigin + performance.now() - frame.envelope.at);
    }
    if (frame.seq && ++waiting % CONFIRM_EVERY === 0) {
      confirm(token, frame.seq);
    }
  });
  return new Promise((open, fail) => socket.once('open', () => open(socket)).once('error', fail));
}

async function send({ sender, recipient }: LoadTask['pairs'][number], index: number): Promise<void> {
  const pause = rate ? 1000 / rate : 0;
  let next = started + pause * (index / pairs.length);
  for (let count = 0; !over(); count++) {
    if (pause) {
      next += pause;
      await new Promise((turn) => setTimeout(turn, Math.max(0, next - performance.now())));
    }
    const msgId = `${index.toString(16).padStart(4, '0')}${count.toString(16).padStart(8, '0')}${workerData.id}`;
    const at = performance.timeOrigin + performance.now();
    const envelope = { to: recipient.userId, from: sender.userId, msgId, kind: 'ek', at, ct: text };
    await post(port, '/_tarvesk/client/v1/send', sender.token, JSON.stringify(envelope));
    if (counting() && !over()) result.answered++;
  }
}

const sockets = await Promise.all(pairs.map(({ recipient }) => listen(recipient)));
await Promise.all(pairs.map(send));
for (const socket of sockets) socket.terminate();
parentPort?.postMessage(result);
agent.destroy();
