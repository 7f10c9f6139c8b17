/** Reads JSON that somebody else wrote, after a look at what it would cost to hold and to walk through. */
import { AppError, type Fields, fieldsOf, isNestedDeeper, MAX_DEPTH, parsePrintable } from '@tarvesk/basics';
import type { HttpReply } from './client.ts';
import { isSuccess } from './reply.ts';

/** Far more lists, objects, names and items than honest JSON has. Read, each takes many times the room of its text. */
const MAX_PARTS = 250_000;

const [OPEN_LIST, OPEN_OBJECT, NAME, ITEM] = Buffer.from('[{:,');

/** Stops at `max`. */
function count(json: Buffer, mark: number | undefined, max: number): number {
  if (mark === undefined) return 0;
  let found = 0;
  for (let at = json.indexOf(mark); at !== -1 && found < max; at = json.indexOf(mark, at + 1)) found++;
  return found;
}

/** Fails with `tooLargeText` before anything is built of what no honest sender writes, and on what is no JSON. */
export function parseOutsideJson(json: Buffer, tooLargeText: string, maxParts = MAX_PARTS): unknown {
  const opened = count(json, OPEN_LIST, maxParts) + count(json, OPEN_OBJECT, maxParts);
  // A shorter text can't have so many.
  const parts =
    json.length < maxParts ? 0 : opened + count(json, NAME, maxParts) + count(json, ITEM, maxParts);
  if (parts >= maxParts) throw new AppError(tooLargeText, { status: 413 });
  const text = json.toString('utf8');
  if (opened > MAX_DEPTH && isNestedDeeper(text, MAX_DEPTH))
    throw new AppError(tooLargeText, { status: 400 });
  return parsePrintable(text);
}

/** What a server has answered; no fields for a refusal, for what is no JSON object, and without a reply. */
export function fieldsIn(reply: Pick<HttpReply, 'status' | 'body'> | undefined): Fields {
  if (!reply || !isSuccess(reply.status)) return {};
  try {
    return fieldsOf(parseOutsideJson(reply.body, ''));
  } catch {
    return {};
  }
}
