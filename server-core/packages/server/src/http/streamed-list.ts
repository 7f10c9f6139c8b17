/** A reply with a list that may be larger than the memory: its items are read and written out in portions. */
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { holdMemory } from '@tarvesk/basics/memory';
import { type RouteRequest, WRITTEN } from './route.ts';

export const PORTION_BYTES = 1024 * 1024;
/** Some items, such as rooms, are short and take long to make. */
const PORTION_MS = 10;
/** Shorter lists fit one packet or two. */
const PACKED_BYTES = 2048;

export const readsGzip = ({ headers }: RouteRequest['req']): boolean =>
  /\bgzip\b/.test(String(headers['accept-encoding']));

/**
 * The JSON text of the reply: the list, then the other fields. Returns its last portion. As bytes, which need no room among
 * the program's objects while their reader is slow.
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

/** While more may come, the message itself is held beside its bytes. */
const weightOf = ({ value, done }: IteratorResult<Buffer, Buffer>): number => (done ? 1 : 2) * value.length;

/** `items` are JSON texts. */
export async function writeList(
  { req, res, userId, untilSafe, turn }: Pick<RouteRequest, 'req' | 'res' | 'userId' | 'untilSafe' | 'turn'>,
  name: string,
  items: Iterable<string>,
  fields: object = {},
): Promise<typeof WRITTEN> {
  const portions = replyText(name, items, fields);
  // In the caller's turn: those who wait for the disk all go on at once.
  let portion = portions.next();
  const isShort = portion.done && portion.value.length < PACKED_BYTES;
  const held = holdMemory('users', [userId], () => res.destroy());
  const left = new Promise<void>((goOn) => {
    res.once('close', goOn);
  });

  /** A fast reader takes every portion at once: without taking turns others would be served only after the last. */
  async function* inTurns(): AsyncGenerator<Buffer> {
    for (; !res.closed; portion = portions.next()) {
      held.set(weightOf(portion));
      yield portion.value;
      if (portion.done) return;
      // Whoever has left would hold all that he was to get until his turn came.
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
