/** Reads the bodies of answers. When the connection falls silent, the reading ends with a time-out. */
import { joinBytes } from '@tarvesk/crypto/bytes';
import { type Fields, fieldsOf, isFields, parseJson } from '@tarvesk/wire';
import { after, type Timer } from '../../util/timers.ts';
import { offline, RequestError, timeoutError } from './request-error.ts';

/** The result of a promise, or a time-out error after `ms`. When the time is up, `moreMs` tells how much longer to wait. */
export const within = <T>(promise: Promise<T>, ms: number, moreMs = (): number => 0): Promise<T> =>
  new Promise((resolve, reject) => {
    const wait = (time: number): Timer =>
      after(time, () => {
        const more = moreMs();
        if (more > 0) timer = wait(more);
        else reject(timeoutError(ms));
      });
    let timer = wait(ms);
    promise.then(resolve, reject).finally(() => timer.stop());
  });

/**
 * When the last bytes of a file came, on any of its connections. If another homeserver sends the file in order, one
 * connection brings the next bytes while the others wait.
 */
export interface Pulse {
  at: number;
}

export interface ReadOptions {
  /** The longest silence between two pieces. */
  readonly stallMs: number;
  /** One object for all connections that fetch parts of one file. */
  readonly pulse?: Pulse;
  /** The most bytes that are read: a stranger may send any number. */
  readonly limit: number;
  /** Called before each piece is read; ends the reading by throwing. */
  readonly check?: () => void;
  /** Called with the length of each piece. */
  readonly onBytes?: (length: number) => void;
  /** The bytes that came before the line broke. New ones are added to them, and all together are the result. */
  readonly pieces?: Uint8Array[];
}

/** The body is longer than its limit. Asking again would bring the same bytes. */
export class OversizedBody extends Error {
  readonly fatal = true;
  override readonly message = 'Файл больше, чем указано в сообщении';
}

export const goOffline = (error: unknown): never => {
  throw offline(error);
};

/** Reads a whole body. Whatever ends the reading early also ends the connection. */
export async function readBody(response: Response, options: ReadOptions): Promise<Uint8Array> {
  const { stallMs, pulse = { at: 0 }, limit, check, onBytes, pieces = [] } = options;
  const patience = (): number => pulse.at + stallMs - performance.now();
  const reader = response.body?.getReader();
  // Some platforms have no streams, and an empty body has none on any platform.
  if (!reader) return joinBytes([...pieces, new Uint8Array(await within(response.arrayBuffer(), stallMs))]);
  let received = 0;
  try {
    if (Number(response.headers.get('content-length')) > limit) throw new OversizedBody();
    for (;;) {
      check?.();
      const { done, value } = await within(reader.read().catch(goOffline), stallMs, patience);
      pulse.at = performance.now();
      const [only] = pieces;
      if (done) return only && pieces.length === 1 ? only : joinBytes(pieces);
      received += value.length;
      if (received > limit) throw new OversizedBody();
      pieces.push(value);
      onBytes?.(value.length);
    }
  } catch (error) {
    // The reading has failed already. It doesn't matter how the connection ends.
    reader.cancel().catch(() => {});
    throw error;
  }
}

/** Reads a JSON object. Anything else counts as an empty object, but a body that breaks off is an error. */
export const readJson = async (response: Response, stallMs: number, limit?: number): Promise<Fields> =>
  fieldsOf(await readValue(response, stallMs, limit));

async function readValue(
  response: Response,
  stallMs: number,
  limit = Number.POSITIVE_INFINITY,
  pulse: Pulse = { at: 0 },
) {
  const bytes = await readBody(response, { stallMs, limit, pulse });
  return parseJson(new TextDecoder().decode(bytes));
}

/**
 * Statuses by which a proxy refuses the request itself, since it is too large or one of too many. Their answers need not be
 * JSON.
 */
const REFUSED_BY_PROXY = [413, 429];

/**
 * Reads the homeserver's reply, which is always a JSON object. Anything else comes from something on the way, such as the sign-in
 * page of a public network, and means that the homeserver can't be reached.
 */
export async function readReply(
  response: Response,
  path: string,
  stallMs: number,
  pulse?: Pulse,
): Promise<Fields> {
  const value = await readValue(response, stallMs, undefined, pulse);
  const { status } = response;
  if (isFields(value)) return value;
  if (REFUSED_BY_PROXY.includes(status)) return {};
  throw new RequestError(`Ответил не сервер (${path}: ${status})`, 'offline');
}
