/** A reply with a list that may be larger than the memory: its items are read and written out in portions. */
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type RouteRequest, WRITTEN } from './route.ts';

export const PORTION_BYTES = 1024 * 1024;

/** The JSON text of the reply: the list, then the other fields. */
function* replyText(name: string, items: Iterable<string>, fields: object): Generator<string> {
  let text = `{"${name}":[`;
  let separator = '';
  for (const item of items) {
    text += separator + item;
    separator = ',';
    if (text.length < PORTION_BYTES) continue;
    yield text;
    text = '';
  }
  const rest = JSON.stringify(fields).slice(1);
  yield `${text}]${rest === '}' ? rest : `,${rest}`}`;
}

/** A fast reader takes every portion at once: without a pause others would be served only after the last. */
async function* withPauses(portions: Iterable<string>): AsyncGenerator<string> {
  for (const portion of portions) {
    yield portion;
    await nextTurn();
  }
}

/** `items` are JSON texts. */
export async function writeList(
  { res, untilSafe }: Pick<RouteRequest, 'res' | 'untilSafe'>,
  name: string,
  items: Iterable<string>,
  fields: object = {},
): Promise<typeof WRITTEN> {
  await untilSafe();
  res.setHeader('content-type', 'application/json');
  // One portion ahead: the usual sixteen could fill the memory.
  await pipeline(Readable.from(withPauses(replyText(name, items, fields)), { highWaterMark: 1 }), res);
  return WRITTEN;
}

/** The JSON text of each item, made when its turn comes. */
export function* lazily<Item>(items: Iterable<Item>, toText: (item: Item) => string): Generator<string> {
  for (const item of items) yield toText(item);
}
