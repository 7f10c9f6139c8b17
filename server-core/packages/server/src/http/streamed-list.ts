/** Sends a reply with a list that may be larger than the memory. Its items are read and sent in portions. */
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { holdMemory } from '@tarvesk/basics/memory';
import { type RouteRequest, WRITTEN } from './route.ts';

export const PORTION_BYTES = 1024 * 1024;
/** How long a portion may take to make, even if it is small. Some items, such as rooms, are short but take long. */
const PORTION_MS = 10;
/** Replies below this size aren't compressed, since they fit into one or two packets anyway. */
const PACKED_BYTES = 2048;

export const readsGzip = ({ headers }: RouteRequest['req']): boolean =>
  /\bgzip\b/.test(String(headers['accept-encoding']));

/**
 * Makes the reply's JSON in portions: first the list, then the other fields. The portions are bytes, since texts would
 * fill the program's heap while a reader is slow.
 */
function* replyText(name: string, items: Iterable<string>, fields: object): Generator<Buffer, Buffer> {
  let text = `{"${name}":[`;
  let separator = '';
  let began = performance.now();
  for (const item of items) {
    text += separator + item;
    separator = ',';
    if (text.length < PORTION_BYTES && performance.now() - began < PORTION_MS) continue;
    const portion = Buffer.from(text);
    text = '';
    yield portion;
    began = performance.now();
  }
  const rest = JSON.stringify(fields).slice(1);
  return Buffer.from(`${text}]${rest === '}' ? rest : `,${rest}`}`);
}

/**
 * How much memory a portion takes at most. The item at its end is still held as a text beside the bytes, except in the
 * reply's last portion.
 */
const weightOf = ({ value, done }: IteratorResult<Buffer, Buffer>): number => (done ? 1 : 2) * value.length;

/** Sends a reply with a list. Each of `items` is a JSON text. */
export async function writeList(
  { req, res, userId, untilSafe, turn }: Pick<RouteRequest, 'req' | 'res' | 'userId' | 'untilSafe' | 'turn'>,
  name: string,
  items: Iterable<string>,
  fields: object = {},
): Promise<typeof WRITTEN> {
  const portions = replyText(name, items, fields);
  // The first portion is made before the wait for the disk, since all waiting requests go on at the same moment after
  // it.
  let portion = portions.next();
  const isShort = portion.done && portion.value.length < PACKED_BYTES;
  const held = holdMemory('users', [userId], () => res.destroy());
  const left = new Promise<void>((goOn) => {
    res.once('close', goOn);
  });

  /**
   * Gives the portions, with a wait for the user's turn after each. A fast reader takes them all at once, and other
   * users would be served only after the last one.
   */
  async function* inTurns(): AsyncGenerator<Buffer> {
    while (!res.closed) {
      held.set(weightOf(portion));
      yield portion.value;
      if (portion.done) return;
      // If the reader has closed the connection, the reply ends at once. Its portion would otherwise stay in memory
      // until the next turn.
      await Promise.race([turn(), left]);
      if (!res.closed) portion = portions.next();
    }
  }

  try {
    held.set(weightOf(portion));
    await untilSafe();
    res.setHeader('content-type', 'application/json');
    if (isShort || !readsGzip(req)) await pipeline(inTurns, res);
    else {
      res.setHeader('content-encoding', 'gzip');
      await pipeline(inTurns, createGzip({ level: 3 }), res);
    }
    return WRITTEN;
  } finally {
    held.end();
  }
}

/** Turns items into JSON texts, each one only when it is needed. */
export function* lazily<Item>(items: Iterable<Item>, toText: (item: Item) => string): Generator<string> {
  for (const item of items) yield toText(item);
}
