/** A thread with clients that send and fetch files. To save its time, it makes the bodies once and never looks at replies. */
import { Agent, request } from 'node:http';
import { parentPort, workerData } from 'node:worker_threads';
import { call } from '../request.ts';
import type { Transfer } from './transfers.ts';

const { port, token, bytes, kind, path = '' } = workerData as Transfer;
const MIB = 1024 * 1024;
const PART = 2 * MIB;
const CONNECTIONS = 6;
const agent = new Agent({ keepAlive: true });
const headers = { authorization: `Bearer ${token}` };
const part = Buffer.alloc(PART, 'c');

const post = (operation: string, body: Buffer | string): Promise<string> =>
  call({ port, method: 'POST', path: `/_tarvesk/client/v1/media/${operation}`, agent, headers }, body);

/** Uploads a file in parts, as the client library does. */
async function upload(): Promise<string> {
  const uploadId = Array.from({ length: 24 }, () => Math.floor(Math.random() * 16).toString(16)).join('');
  let next = 0;
  // Six of these share `next`. No `await` stands between reading and advancing it, so no two take
  // the same offset. For 16 MiB the first six send the parts at 0 to 10 MiB, and whichever is free
  // first goes on with 12.
  const connection = async (): Promise<void> => {
    while (next < bytes) {
      const off = next;
      next += PART;
      await post(`chunk?uploadId=${uploadId}&mode=at&off=${off}`, part);
    }
  };
  await Promise.all(Array.from({ length: CONNECTIONS }, connection));
  // Sent only when all parts have been answered, as `size` covers the whole file.
  const reply = await post('finish', JSON.stringify({ uploadId, size: bytes }));
  return (JSON.parse(reply) as { mediaId: string }).mediaId;
}

const stream = (): Promise<string> =>
  new Promise((done, fail) => {
    const sending = request({ port, method: 'POST', path, agent, headers: { 'content-length': bytes } });
    // The reply has to be drained with `resume`, or `end` would never come.
    sending.on('error', fail).on('response', (res) => res.resume().on('end', () => done('')));
    let sent = 0;
    const more = (): void => {
      while (sent < bytes) {
        // Advanced before the write: when `write` returns false the part is already buffered, and
        // `more` goes on with the next one after `drain`.
        sent += PART;
        if (!sending.write(part)) return void sending.once('drain', more);
      }
      sending.end();
    };
    more();
  });

const started = performance.now();
let result = '';
if (kind === 'upload') result = await upload();
else if (kind === 'stream') result = await stream();
else if (kind === 'uploads') {
  // In a worker thread `process.exit` ends the thread and not the whole process. The loop below
  // never finishes by itself.
  parentPort?.once('message', () => process.exit());
  for (;;) await upload();
} else await call({ port, path, agent, headers });
// In MiB a second: 64 MiB in half a second gives 128.
parentPort?.postMessage({ result, rate: bytes / MIB / ((performance.now() - started) / 1000) });
agent.destroy();
