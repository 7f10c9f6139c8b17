/** The one way out to other servers: bounded in time and size, and only to addresses that it has checked. */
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

export function createHttpClient({
  lookup = createHostLookup(),
  allowPrivate: privateByDefault = false,
}: HttpClientOptions = {}): HttpClient {
  // Separate pools: a connection made by a request that may reach private addresses must not serve another.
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
    // What was ended in the very turn in which it came tells nobody else any more.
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

/** What makes a request the post of a JSON value. */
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
      // As an option it counts from the look-up on: a machine that is switched off never lets anybody connect.
      ...(options.idleMs && { timeout: options.idleMs }),
    });
    // With only the request ended, a reply that tells no length would count as whole.
    let ending: ClientRequest | IncomingMessage = request;
    // As an option of the request the signal would cost a tenth of a short exchange.
    if (signal.aborted) request.destroy(signal.reason);
    else signal.addEventListener('abort', () => ending.destroy(signal.reason));
    request.once('response', (response) => {
      ending = response;
      refuseCrumbs(response);
      resolve(response);
    });
    if (options.idleMs) request.once('timeout', () => ending.destroy(timedOut()));
    request.on('error', (error) => {
      // The server closed an idle connection just as it was taken. Only a read is safe to send again.
      const stale = request.reusedSocket && 'code' in error && error.code === 'ECONNRESET';
      if (stale && method === 'GET' && !body && !signal.aborted) resolve(send(url, options, pool, signal));
      else reject(error);
    });
    // Without an error when the server changes to another protocol, which nobody has asked for.
    request.once('close', () => {
      // After a reply nobody would see it, and making an error costs more than all else here.
      if (ending === request) reject(cutOff());
    });
    if (body instanceof Readable) pipeline(body, request).catch(reject);
    else request.end(body);
  });
}

function asAppError(error: unknown): AppError {
  if (error instanceof AppError) return error;
  // The system's own codes are in capitals.
  const code = error instanceof Error && 'code' in error ? (error.code as Uppercase<string>) : 'NETWORK';
  return new AppError(errorMessage(error), { code, cause: error });
}
