/** Clients that send and fetch files, in a thread of their own: bare connections, bodies made once and never looked at. */
import { Agent, request } from 'node:http';
import { parentPort, workerData } from 'node:worker_threads';
import type { Transfer } from './transfers.ts';

const CLIENT = '/_tarvesk/client/v1/media/';
const { port, token, bytes, kind, path = '' } = workerData as Transfer;
const MIB = 1024 * 1024;
const PART = 2 * MIB;
const CONNECTIONS = 6;
const agent = new Agent({ keepAlive: true });
const part = Buffer.alloc(PART, 'c');

/** The reply's text, or nothing for a file. */
function call(method: string, target: string, body?: Buffer | string, headers = {}): Promise<string> {
  return new Promise((done, fail) => {
    const authorization = `Bearer ${token}`;
    const sending = request({ port, method, path: target, agent, headers: { authorization, ...headers } });
    sending.on('error', fail).on('response', (res) => {
      const texts: Buffer[] = [];
      res.on(
        'data',
        (piece: Buffer) => res.headers['content-type'] === 'application/json' && texts.push(piece),
      );
      res.on('end', () => {
        const text = Buffer.concat(texts).toString();
        if ((res.statusCode ?? 500) < 300) done(text);
        else fail(new Error(`${target}: ${res.statusCode} ${text}`));
      });
    });
    sending.end(body);
  });
}

/** As the client library does it. */
async function upload(): Promise<string> {
  const uploadId = Array.from({ length: 24 }, () => Math.floor(Math.random() * 16).toString(16)).join('');
  let next = 0;
  const connection = async (): Promise<void> => {
    while (next < bytes) {
      const off = next;
      next += PART;
      await call('POST', `${CLIENT}chunk?uploadId=${uploadId}&mode=at&off=${off}`, part);
    }
  };
  await Promise.all(Array.from({ length: CONNECTIONS }, connection));
  const reply = await call('POST', `${CLIENT}finish`, JSON.stringify({ uploadId, size: bytes }));
  return (JSON.parse(reply) as { mediaId: string }).mediaId;
}

const stream = (): Promise<string> =>
  new Promise((done, fail) => {
    const sending = request({ port, method: 'POST', path, agent, headers: { 'content-length': bytes } });
    sending.on('error', fail).on('response', (res) => res.resume().on('end', () => done('')));
    let sent = 0;
    const more = (): void => {
      while (sent < bytes) {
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
  parentPort?.once('message', () => process.exit());
  for (;;) await upload();
} else await call('GET', path);
parentPort?.postMessage({ result, rate: bytes / MIB / ((performance.now() - started) / 1000) });
agent.destroy();
