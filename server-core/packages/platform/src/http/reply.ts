/** Reads the replies of other servers within limits of size, memory and time. */
import type { IncomingMessage } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { AppError, type HeldPart } from '@tarvesk/basics';
import { NOTABLE_BYTES } from '@tarvesk/basics/memory';
import type { HttpReply, HttpRequest } from './client.ts';
import { Pieces } from './pieces.ts';

/** The most that is read of an error reply when the caller wanted a file. */
const REFUSAL_BYTES = 64 * 1024;
/**
 * How much of a large file must arrive in each minute. A server that sends single bytes would keep the connection open
 * for ever.
 */
const MIN_PROGRESS = { bytes: 16 * 1024, everyMs: 60_000 };

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

export const timedOut = () => new AppError('Сервер не ответил вовремя', { code: 'TIMEOUT' });
export const cutOff = () => new AppError('Сервер оборвал соединение', { code: 'ECONNRESET' });
export const replyTooLarge = () => new AppError('Слишком большой ответ сервера', { code: 'REPLY_TOO_LARGE' });

export function breakOffWhenStalled(response: IncomingMessage): void {
  const { socket } = response;
  let seen = socket.bytesRead;
  const watch = setInterval(() => {
    if (socket.bytesRead - seen < MIN_PROGRESS.bytes) response.destroy(timedOut());
    seen = socket.bytesRead;
  }, MIN_PROGRESS.everyMs);
  watch.unref();
  response.once('close', () => clearInterval(watch));
}

export async function readReply(
  response: IncomingMessage,
  { maxBytes, truncate = false, sink }: HttpRequest,
  signal: AbortSignal,
  hold: () => HeldPart,
): Promise<HttpReply> {
  const { statusCode: status = 0, headers } = response;
  const toSink = sink !== undefined && isSuccess(status);
  const limit = sink && !toSink ? Math.min(maxBytes, REFUSAL_BYTES) : maxBytes;
  if (toSink) {
    await pipeline(limited(response, limit), sink, { signal });
    return { status, headers, body: Buffer.alloc(0) };
  }
  return { status, headers, body: await wholeBody(response, limit, truncate, hold) };
}

/** Reads a whole body by its events. Most replies are short, and an iterator would take longer than the reading. */
function wholeBody(
  response: IncomingMessage,
  maxBytes: number,
  truncate: boolean,
  hold: () => HeldPart,
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const pieces = new Pieces();
    let length = 0;
    let held: HeldPart | undefined;
    response.once('close', () => held?.end());
    response.once('error', reject);
    response.once('end', () => resolve(pieces.whole()));
    response.on('data', (chunk: Buffer) => {
      pieces.add(chunk);
      length += chunk.length;
      if (length > NOTABLE_BYTES) {
        held ??= hold();
        held.set(length);
      }
      if (length <= maxBytes) return;
      if (truncate) resolve(pieces.whole().subarray(0, maxBytes));
      response.destroy(replyTooLarge());
    });
    const declared = Number(response.headers['content-length']);
    if (declared > maxBytes && !truncate) response.destroy(replyTooLarge());
  });
}

async function* limited(response: IncomingMessage, maxBytes: number): AsyncGenerator<Buffer> {
  let length = 0;
  if (Number(response.headers['content-length']) > maxBytes) {
    response.destroy();
    throw replyTooLarge();
  }
  for await (const chunk of response) {
    length += chunk.length;
    if (length > maxBytes) throw replyTooLarge();
    yield chunk;
  }
}
