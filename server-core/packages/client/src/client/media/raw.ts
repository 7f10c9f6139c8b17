/** Requests whose bodies are bytes. A silent connection ends with a time-out instead of holding a transfer for ever. */
import type { CountingFetch } from '../../traffic/metered-fetch.ts';
import { after } from '../../util/timers.ts';
import { within } from '../net/body.ts';
import { timeoutError } from '../net/request-error.ts';

/** Fails when the reply has not begun in time. */
export async function rawFetch(
  fx: CountingFetch,
  url: string,
  options: RequestInit,
  stallMs: number,
): Promise<Response> {
  const abort = new AbortController();
  const timer = after(stallMs, () => abort.abort(timeoutError(stallMs)));
  try {
    return await fx(url, { ...options, signal: abort.signal });
  } finally {
    timer.stop();
  }
}

/**
 * When bytes came last on any of a file's connections. A file on its way between homeservers comes in order, and while one
 * connection brings its next bytes the others have to wait.
 */
export interface Pulse {
  at: number;
}

export interface ReadOptions {
  /** The longest silence between two pieces. */
  readonly stallMs: number;
  /** Shared by the connections of one file. */
  readonly pulse?: Pulse;
  /** The most bytes that make sense; the sender of an attachment may have stored any number. */
  readonly limit: number;
  /** Called before each piece is read; ends the reading by throwing. */
  readonly check?: () => void;
  readonly onBytes?: (received: number) => void;
}

/** Asking again would bring the same bytes. */
export class OversizedFile extends Error {
  readonly fatal = true;
  override readonly message = 'Файл больше, чем указано в сообщении';
}

/** Reads a whole body. Whatever ends the reading early also ends the connection. */
export async function readBody(response: Response, options: ReadOptions): Promise<Uint8Array> {
  const { stallMs, pulse = { at: 0 }, limit, check, onBytes } = options;
  const patience = (): number => pulse.at + stallMs - performance.now();
  const reader = response.body?.getReader();
  if (!reader) return new Uint8Array();
  const pieces: Uint8Array[] = [];
  let received = 0;
  try {
    if (Number(response.headers.get('content-length')) > limit) throw new OversizedFile();
    for (;;) {
      check?.();
      const { done, value } = await within(reader.read(), stallMs, patience);
      pulse.at = performance.now();
      if (done) return join(pieces, received);
      received += value.length;
      if (received > limit) throw new OversizedFile();
      pieces.push(value);
      onBytes?.(received);
    }
  } catch (error) {
    // The transfer has failed already; how the connection ends changes nothing.
    reader.cancel().catch(() => {});
    throw error;
  }
}

function join(pieces: readonly Uint8Array[], length: number): Uint8Array {
  const [only] = pieces;
  if (only && pieces.length === 1) return only;
  const whole = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}
