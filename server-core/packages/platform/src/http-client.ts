/** The one way out to other servers: bounded in time and size, and only to addresses that it has checked. */
import type { LookupAddress } from 'node:dns';
import type { Agent, IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import { Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { AppError, createHeldBytes, errorMessage, type HeldPart, Pieces } from '@tarvesk/basics';
import { refuseCrumbs } from './crumbs.ts';
import { createHostLookup } from './host-lookup.ts';
import { nodeHttp as http } from './node-http.ts';
import { isPublicAddress } from './public-address.ts';

const IDLE_SOCKET_MS = 30_000;
/** What is kept of a reply that is not a success when the caller wanted a file. */
const REFUSAL_BYTES = 64 * 1024;
/** What a large file must gain in each minute; a server that drips holds a connection and a file open. */
const MIN_PROGRESS = { bytes: 16 * 1024, everyMs: 60_000 };

/** What the replies still on their way may take up in memory, of one server and of all. */
const HELD = { perOwner: 64 * 1024 * 1024, total: 256 * 1024 * 1024 };
/** Smaller replies are not worth counting. */
const NOTABLE_BYTES = 64 * 1024;

export type HostLookup = (host: string) => Promise<LookupAddress[]>;

export interface HttpClientOptions {
  lookup?: HostLookup;
  allowPrivate?: boolean;
  held?: typeof HELD;
}

export interface HttpRequest {
  url: string | URL;
  method?: string;
  headers?: OutgoingHttpHeaders;
  /** Whose certificate the server shows; by default that of the site which the `host` header or the address names. */
  servername?: string;
  body?: string | Uint8Array | Readable;
  /** Covers everything: name look-up, connection, sending, waiting and the whole reply. */
  timeoutMs: number;
  /** Ends an exchange earlier in which nothing moves for so long. */
  idleMs?: number;
  maxBytes: number;
  /** Keeps the first `maxBytes` of a longer reply, and reads no further. */
  truncate?: boolean;
  /** Lets this request reach private and local addresses, whatever the client's own setting is. */
  allowPrivate?: boolean;
  /** Receives the body of a 2xx reply in place of `body`. Destroyed when there is no such reply. */
  sink?: Writable;
}

export interface HttpReply {
  status: number;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

/** A reply whose body the caller reads as it comes, or destroys. */
export interface HttpStream {
  status: number;
  headers: IncomingHttpHeaders;
  body: Readable;
}

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

export interface HttpClient {
  /** Redirects are given back as they came. Every failure is an `AppError` with a `code`. */
  request(request: HttpRequest): Promise<HttpReply>;
  /**
   * A GET for large files: `timeoutMs` covers the time up to the headers. After that the reply may take as long as it
   * needs, but breaks off when it all but stands still.
   */
  open(
    request: Pick<HttpRequest, 'url' | 'headers' | 'timeoutMs' | 'allowPrivate'> & { signal?: AbortSignal },
  ): Promise<HttpStream>;
  /** Ends all connections, those in use as well. */
  close(): void;
}

const privateAddress = () => new AppError('Недопустимый адрес сервера', { code: 'PRIVATE_ADDRESS' });
const timedOut = () => new AppError('Сервер не ответил вовремя', { code: 'TIMEOUT' });
const replyTooLarge = () => new AppError('Слишком большой ответ сервера', { code: 'REPLY_TOO_LARGE' });

export function createHttpClient({
  lookup = createHostLookup(),
  allowPrivate: privateByDefault = false,
  held = HELD,
}: HttpClientOptions = {}): HttpClient {
  const replies = createHeldBytes(held);
  // Separate pools: a connection made by a request that may reach private addresses must not serve another.
  const guarded = agents(connectionLookup(lookup, false));
  const unguarded = agents(connectionLookup(lookup, true));

  async function answerTo(
    options: Omit<HttpRequest, 'timeoutMs' | 'maxBytes'>,
    signal: AbortSignal,
  ): Promise<IncomingMessage> {
    const url = webUrl(options.url);
    const allowPrivate = options.allowPrivate ?? privateByDefault;
    if (!allowPrivate && isPrivateLiteral(url)) throw privateAddress();
    return send(url, options, allowPrivate ? unguarded : guarded, signal);
  }

  async function request(options: HttpRequest): Promise<HttpReply> {
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(timedOut()), options.timeoutMs);
    options.sink?.on('error', (error) => deadline.abort(asAppError(error)));
    try {
      const response = await answerTo(options, deadline.signal);
      const hold = () => replies.hold(webUrl(options.url).host, () => response.destroy(replyTooLarge()));
      return await readReply(response, options, deadline.signal, hold);
    } catch (error) {
      throw deadline.signal.aborted ? deadline.signal.reason : asAppError(error);
    } finally {
      clearTimeout(timer);
      if (options.body instanceof Readable) options.body.destroy();
      if (options.sink && !options.sink.writableFinished) options.sink.destroy();
    }
  }

  async function open({
    timeoutMs,
    signal,
    ...options
  }: Parameters<HttpClient['open']>[0]): Promise<HttpStream> {
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(timedOut()), timeoutMs);
    signal?.addEventListener('abort', () => deadline.abort(signal.reason));
    try {
      const body = await answerTo(options, deadline.signal);
      breakOffWhenStalled(body);
      return { status: body.statusCode ?? 0, headers: body.headers, body };
    } catch (error) {
      throw deadline.signal.aborted ? deadline.signal.reason : asAppError(error);
    } finally {
      clearTimeout(timer);
    }
  }

  function close(): void {
    for (const pool of [guarded, unguarded]) {
      pool['http:'].destroy();
      pool['https:'].destroy();
    }
  }

  return { request, open, close };
}

interface Agents {
  'http:': Agent;
  'https:': https.Agent;
}

function agents(lookup: LookupFunction): Agents {
  // An idle connection does not hold the process, and the runtime closes it before the server would.
  const options = { keepAlive: true, timeout: IDLE_SOCKET_MS, lookup };
  return { 'http:': new http.Agent(options), 'https:': new https.Agent(options) };
}

/** Runs inside the connection itself, so nothing can answer differently between the check and the use. */
function connectionLookup(lookup: HostLookup, allowPrivate: boolean): LookupFunction {
  return (host, { all }, done) => {
    lookup(host).then(
      (addresses) => {
        const [first] = addresses;
        if (!first) return done(new AppError('Адрес сервера не найден', { code: 'ENOTFOUND' }), []);
        if (!allowPrivate && !addresses.every(({ address }) => isPublicAddress(address))) {
          return done(privateAddress(), []);
        }
        if (all) done(null, addresses);
        else done(null, first.address, first.family);
      },
      (error) => done(error, []),
    );
  };
}

function webUrl(address: string | URL): URL {
  const url = URL.canParse(String(address)) ? new URL(address) : undefined;
  if (url?.protocol === 'http:' || url?.protocol === 'https:') return url;
  throw new AppError('Недопустимый адрес сервера', { code: 'BAD_URL' });
}

/** An address in the place of a name is connected to without any look-up. */
export function isPrivateLiteral(url: URL): boolean {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  return isIP(host) !== 0 && !isPublicAddress(host);
}

function breakOffWhenStalled(response: IncomingMessage): void {
  const { socket } = response;
  let seen = socket.bytesRead;
  const watch = setInterval(() => {
    if (socket.bytesRead - seen < MIN_PROGRESS.bytes) response.destroy(timedOut());
    seen = socket.bytesRead;
  }, MIN_PROGRESS.everyMs);
  watch.unref();
  response.once('close', () => clearInterval(watch));
}

function send(
  url: URL,
  options: Pick<HttpRequest, 'method' | 'headers' | 'servername' | 'body' | 'idleMs'>,
  pool: Agents,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const { method = 'GET', headers = {}, servername, body } = options;
  const secure = url.protocol === 'https:';
  const start = secure ? https.request : http.request;
  const agent = secure ? pool['https:'] : pool['http:'];
  return new Promise((resolve, reject) => {
    const request = start(url, { method, headers, agent, ...(servername !== undefined && { servername }) });
    // As an option of the request the signal would cost a tenth of a short exchange.
    if (signal.aborted) request.destroy(signal.reason);
    else signal.addEventListener('abort', () => request.destroy(signal.reason));
    request.once('response', (response) => {
      refuseCrumbs(response);
      resolve(response);
    });
    if (options.idleMs) request.setTimeout(options.idleMs, () => request.destroy(timedOut()));
    request.on('error', (error) => {
      // The server closed an idle connection just as it was taken. Only a read is safe to send again.
      const stale = request.reusedSocket && 'code' in error && error.code === 'ECONNRESET';
      if (stale && method === 'GET' && !body && !signal.aborted) resolve(send(url, options, pool, signal));
      else reject(error);
    });
    if (body instanceof Readable) pipeline(body, request).catch(reject);
    else request.end(body);
  });
}

async function readReply(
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

/** Plain events: for the many short replies of other servers an iterator costs more than the reading. */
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

function asAppError(error: unknown): AppError {
  if (error instanceof AppError) return error;
  const code = error instanceof Error && 'code' in error ? String(error.code) : 'NETWORK';
  return new AppError(errorMessage(error), { code, cause: error });
}
