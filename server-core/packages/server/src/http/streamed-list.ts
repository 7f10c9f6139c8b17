/** A reply with a list that may be larger than the memory: its items are read and written out in portions. */
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { holdMemory } from '@tarvesk/basics/memory';
import { type RouteRequest, WRITTEN } from './route.ts';

export const PORTION_BYTES = 1024 * 1024;
/** A portion ends after this time, too. Some items, such as rooms, are short and take long to make. */
const PORTION_MS = 10;
/** Shorter replies aren't compressed: they fit into one or two packets anyway. */
const PACKED_BYTES = 2048;

export const readsGzip = ({ headers }: RouteRequest['req']): boolean =>
  /\bgzip\b/.test(String(headers['accept-encoding']));

/**
 * Gives the JSON text of the reply in portions: the list, then the other fields. They are bytes, since a text would fill the
 * program's heap while its reader is slow.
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

/** What a portion takes in memory. But for the last one, the item at its end is still held as a text beside its bytes. */
const weightOf = ({ value, done }: IteratorResult<Buffer, Buffer>): number => (done ? 1 : 2) * value.length;

/** Each of `items` is a JSON text. */
export async function writeList(
  { req, res, userId, untilSafe, turn }: Pick<RouteRequest, 'req' | 'res' | 'userId' | 'untilSafe' | 'turn'>,
  name: string,
  items: Iterable<string>,
  fields: object = {},
): Promise<typeof WRITTEN> {
  const portions = replyText(name, items, fields);
  // Made before the wait for the disk: after it, all waiting requests go on at the same moment.
  let portion = portions.next();
  const isShort = portion.done && portion.value.length < PACKED_BYTES;
  const held = holdMemory('users', [userId], () => res.destroy());
  const left = new Promise<void>((goOn) => {
    res.once('close', goOn);
  });

  /** A fast reader takes each portion at once. Without turns other users would be served only after the last one. */
  async function* inTurns(): AsyncGenerator<Buffer> {
    for (; !res.closed; portion = portions.next()) {
      held.set(weightOf(portion));
      yield portion.value;
      if (portion.done) return;
      // A reader who has closed the connection waits for no turn: his portion would stay in memory until then.
      await Promise.race([turn(), left]);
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

/** The JSON text of each item, made when its turn comes. */
export function* lazily<Item>(items: Iterable<Item>, toText: (item: Item) => string): Generator<string> {
  for (const item of items) yield toText(item);
}
