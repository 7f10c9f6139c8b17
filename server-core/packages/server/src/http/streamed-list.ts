/** A reply with a list that may be larger than the memory: its items are read and written out in portions. */
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { type RouteRequest, WRITTEN } from './route.ts';

export const PORTION_BYTES = 1024 * 1024;
/** Some items, such as rooms, are short and take long to make. */
const PORTION_MS = 10;
/** Shorter lists fit one packet or two. */
const PACKED_BYTES = 2048;

/** The JSON text of the reply: the list, then the other fields. Returns its last portion. */
function* replyText(name: string, items: Iterable<string>, fields: object): Generator<string, string> {
  let text = `{"${name}":[`;
  let separator = '';
  let began = performance.now();
  for (const item of items) {
    text += separator + item;
    separator = ',';
    if (text.length < PORTION_BYTES && performance.now() - began < PORTION_MS) continue;
    yield text;
    text = '';
    began = performance.now();
  }
  const rest = JSON.stringify(fields).slice(1);
  return `${text}]${rest === '}' ? rest : `,${rest}`}`;
}

/** A fast reader takes every portion at once: without taking turns others would be served only after the last. */
async function* inTurns(
  first: IteratorResult<string, string>,
  others: Iterator<string, string>,
  turn: RouteRequest['turn'],
): AsyncGenerator<string> {
  for (let portion = first; ; portion = others.next()) {
    yield portion.value;
    if (portion.done) return;
    await turn();
  }
}

/** `items` are JSON texts. */
export async function writeList(
  { req, res, untilSafe, turn }: Pick<RouteRequest, 'req' | 'res' | 'untilSafe' | 'turn'>,
  name: string,
  items: Iterable<string>,
  fields: object = {},
): Promise<typeof WRITTEN> {
  await untilSafe();
  const portions = replyText(name, items, fields);
  const first = portions.next();
  // One portion ahead: the usual sixteen could fill the memory.
  const text = Readable.from(inTurns(first, portions, turn), { highWaterMark: 1 });
  res.setHeader('content-type', 'application/json');
  const isShort = first.done && first.value.length < PACKED_BYTES;
  if (isShort || !/\bgzip\b/.test(String(req.headers['accept-encoding']))) {
    await pipeline(text, res);
    return WRITTEN;
  }
  res.setHeader('content-encoding', 'gzip');
  await pipeline(text, createGzip({ level: 3 }), res);
  return WRITTEN;
}

/** The JSON text of each item, made when its turn comes. */
export function* lazily<Item>(items: Iterable<Item>, toText: (item: Item) => string): Generator<string> {
  for (const item of items) yield toText(item);
}
