/** The HTTP client for requests to other servers. It limits their time and size, and checks where they lead. */
import type { ClientRequest, IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { AppError, errorMessage, senderOf } from '@tarvesk/basics';
import { holdMemory } from '@tarvesk/basics/memory';
import { createHostLookup, type HostLookup } from '../addresses/host-lookup.ts';
import { type Agents, agents, isPrivateLiteral, privateAddress } from './connections.ts';
import { refuseCrumbs } from './crumbs.ts';
import { nodeHttp as http } from './node-http.ts';
import { breakOffWhenStalled, cutOff, readReply, replyTooLarge, timedOut } from './reply.ts';

export interface HttpClientOptions {
  lookup?: HostLookup;
  allowPrivate?: boolean;
}

export interface HttpRequest {
  url: string | URL;
  method?: string;
  headers?: OutgoingHttpHeaders;
  /** The site whose certificate the server must show; by default the one in the `host` header or the address. */
  servername?: string;
  body?: string | Uint8Array | Readable;
  /** The limit for the whole exchange: name look-up, connection, sending, waiting and the reply. */
  timeoutMs: number;
  /** How long the exchange may stand still before it is ended. */
  idleMs?: number;
  maxBytes: number;
  /** With true, a longer reply is cut after `maxBytes`. Otherwise such a reply is an error. */
  truncate?: boolean;
  /** Lets this request reach private and local addresses, whatever the client's own setting is. */
  allowPrivate?: boolean;
  /** Receives the body of a successful reply, and `body` stays empty. Without such a reply the stream is destroyed. */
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

export interface HttpClient {
  /** Sends a request. Redirects are returned, not followed. Every failure is an `AppError` with a `code`. */
  request(request: HttpRequest): Promise<HttpReply>;
  /**
   * A GET for large files: `timeoutMs` covers the time up to the headers. After that the reply may take as long as it
   * needs, but breaks off when it all but stands still.
   */
  open(request: Pick<HttpRequest, 'url' | 'headers' | 'timeoutMs' | 'allowPrivate'>): Promise<HttpStream>;
  /** Ends all connections, those in use as well. */
  close(): void;
}

export function createHttpClient({
  lookup = createHostLookup(),
  allowPrivate: privateByDefault = false,
}: HttpClientOptions = {}): HttpClient {
  // Two pools: a connection to a private address must not serve a request that may not go there.
  const guarded = agents(lookup, false);
  const unguarded = agents(lookup, true);

  async function answerTo(
    options: Omit<HttpRequest, 'timeoutMs' | 'maxBytes'>,
    signal: AbortSignal,
  ): Promise<IncomingMessage> {
    const url = webUrl(options.url);
    const allowPrivate = options.allowPrivate ?? privateByDefault;
    if (!allowPrivate && isPrivateLiteral(url)) throw privateAddress();
    const response = await send(url, options, allowPrivate ? unguarded : guarded, signal);
    // The exchange may have been broken off just as the reply arrived. Nothing else would report that error.
    if (response.destroyed) throw response.errored ?? cutOff();
    return response;
  }

  async function request(options: HttpRequest): Promise<HttpReply> {
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(timedOut()), options.timeoutMs);
    options.sink?.on('error', (error) => deadline.abort(asAppError(error)));
    try {
      const response = await answerTo(options, deadline.signal);
      const hold = () =>
        holdMemory('servers', senderOf(webUrl(options.url).host), () => response.destroy(replyTooLarge()));
      return await readReply(response, options, deadline.signal, hold);
    } catch (error) {
      throw deadline.signal.aborted ? deadline.signal.reason : asAppError(error);
    } finally {
      clearTimeout(timer);
      if (options.body instanceof Readable) options.body.destroy();
      if (options.sink && !options.sink.writableFinished) options.sink.destroy();
    }
  }

  async function open({ timeoutMs, ...options }: Parameters<HttpClient['open']>[0]): Promise<HttpStream> {
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(timedOut()), timeoutMs);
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

/** The options of a request that sends a JSON value by POST. */
export const jsonPost = (value: unknown, headers: OutgoingHttpHeaders = {}) => ({
  method: 'POST',
  headers: { 'content-type': 'application/json', ...headers },
  body: JSON.stringify(value),
});

function webUrl(address: string | URL): URL {
  const url = URL.canParse(String(address)) ? new URL(address) : undefined;
  if (url?.protocol === 'http:' || url?.protocol === 'https:') return url;
  throw new AppError('Недопустимый адрес сервера', { code: 'BAD_URL' });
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
    const request = start(url, {
      method,
      headers,
      agent,
      ...(servername !== undefined && { servername }),
      // The time-out also runs while connecting: a machine that is switched off never answers.
      ...(options.idleMs && { timeout: options.idleMs }),
    });
    // A reply that has begun must be broken off as well. If it doesn't tell its length, it would otherwise count as
    // whole.
    let ending: ClientRequest | IncomingMessage = request;
    // The request is ended by hand, since its own option `signal` makes a short exchange a tenth slower.
    if (signal.aborted) request.destroy(signal.reason);
    else signal.addEventListener('abort', () => ending.destroy(signal.reason));
    request.once('response', (response) => {
      ending = response;
      refuseCrumbs(response);
      resolve(response);
    });
    if (options.idleMs) request.once('timeout', () => ending.destroy(timedOut()));
    request.on('error', (error) => {
      // The server closed an idle connection just as it was used again. Only a GET is safe to repeat.
      const stale = request.reusedSocket && 'code' in error && error.code === 'ECONNRESET';
      if (stale && method === 'GET' && !body && !signal.aborted) resolve(send(url, options, pool, signal));
      else reject(error);
    });
    // When a server switches to another protocol unasked, the request closes without an error.
    request.once('close', () => {
      // After a reply nobody would see this error, and making one takes time.
      if (ending === request) reject(cutOff());
    });
    if (body instanceof Readable) pipeline(body, request).catch(reject);
    else request.end(body);
  });
}

function asAppError(error: unknown): AppError {
  if (error instanceof AppError) return error;
  // Codes of system errors are in capitals, such as ECONNREFUSED.
  const code = error instanceof Error && 'code' in error ? (error.code as Uppercase<string>) : 'NETWORK';
  return new AppError(errorMessage(error), { code, cause: error });
}
