/** Where a device reads the stored messages of a chat, or of the whole account. */
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Services } from '../../services.ts';
import type { HistoryEntry } from '../../store/history.ts';
import { rowLimit } from '../../store/limits.ts';
import { get, type Route, type RouteRequest, WRITTEN } from '../route.ts';

/** Messages are read from the store and written out in portions, as an account can hold more than the memory. */
const PORTION_BYTES = 1024 * 1024;
const PORTION_ROWS = 1000;
const MAX_ROWS = 5000;

const toText = ({ envelope, seq, at }: HistoryEntry): string => JSON.stringify({ envelope, seq, at });

/** The JSON text of the reply: the messages, then the other fields. */
function* replyText(messages: Iterable<string>, fields: object): Generator<string> {
  let text = '{"messages":[';
  let separator = '';
  for (const message of messages) {
    text += separator + message;
    separator = ',';
    if (text.length < PORTION_BYTES) continue;
    yield text;
    text = '';
  }
  const rest = JSON.stringify(fields).slice(1);
  yield `${text}]${rest === '}' ? rest : `,${rest}`}`;
}

export const historyRoutes = ({ store }: Pick<Services, 'store'>): Route[] => {
  function* everythingSince(userId: string, since: number, limit: number): Generator<string> {
    const wanted = rowLimit(limit, MAX_ROWS);
    let left = wanted < 0 ? Number.POSITIVE_INFINITY : wanted;
    for (let position = since; left > 0; ) {
      const rows = Math.min(left, PORTION_ROWS);
      const portion = store.historyTextSince(userId, position, null, rows, PORTION_BYTES);
      for (const { text, seq, at } of portion) yield `{"envelope":${text},"seq":${seq},"at":${at}}`;
      const last = portion.at(-1);
      if (!last) return;
      position = last.seq;
      left -= portion.length;
    }
  }

  /** The parameters choose between four ways to read, each with an order and limits of its own. */
  function read({ userId, query, sinceParam }: RouteRequest): Generator<string> {
    const text = (name: string) => query.get(name) || null;
    const number = (name: string) => Number(query.get(name)) || 0;
    const [roomId, peer, around, deviceId] = [text('roomId'), text('peer'), text('around'), text('device')];
    const [before, after, limit] = [number('before'), number('after'), number('limit')];

    if (peer || around || after > 0) {
      const [limitBefore, limitAfter] = [number('lb'), number('la')];
      const page = { peer, roomId, before, after, around, limit, limitBefore, limitAfter, deviceId };
      const { messages, oldest, newest, found, seq = 0 } = store.historyPage(userId, page);
      const point = found === undefined ? undefined : { found, seq };
      return replyText(lazily(messages), { oldest, newest, ...point, head: store.seq });
    }
    if (before > 0)
      return replyText(lazily(store.historyBefore(userId, before, limit, deviceId, roomId)), {});
    if (roomId) return replyText(lazily(store.historyForRoom(userId, roomId, sinceParam())), {});
    return replyText(everythingSince(userId, sinceParam(), limit), {});
  }

  return [
    get('history', 'user', async (request) => {
      const text = read(request);
      request.res.setHeader('content-type', 'application/json');
      // One portion ahead: the usual sixteen could fill the memory.
      await pipeline(Readable.from(text, { highWaterMark: 1 }), request.res);
      return WRITTEN;
    }),
  ];
};

function* lazily(entries: readonly HistoryEntry[]): Generator<string> {
  for (const entry of entries) yield toText(entry);
}
