/** Reads JSON from strangers, and refuses a text that would take too much memory or time once it is parsed. */
import { AppError, type Fields, fieldsOf, isNestedDeeper, MAX_DEPTH, parsePrintable } from '@tarvesk/basics';
import type { HttpReply } from './client.ts';
import { isSuccess } from './reply.ts';

/** The most lists, objects, names and items in a text. Once parsed, each takes far more memory than in the text. */
const MAX_PARTS = 250_000;

const [OPEN_LIST, OPEN_OBJECT, NAME, ITEM] = Buffer.from('[{:,');

/** Counts how often a byte occurs, up to `max`. */
function count(json: Buffer, mark: number | undefined, max: number): number {
  if (mark === undefined) return 0;
  let found = 0;
  for (let at = json.indexOf(mark); at !== -1 && found < max; at = json.indexOf(mark, at + 1)) found++;
  return found;
}

/**
 * Parses JSON. Throws `tooLargeText` for a text with too many parts or levels, before parsing it. Also throws when the
 * text is not JSON.
 */
export function parseOutsideJson(json: Buffer, tooLargeText: string, maxParts = MAX_PARTS): unknown {
  const opened = count(json, OPEN_LIST, maxParts) + count(json, OPEN_OBJECT, maxParts);
  // Each part takes at least one byte, so a short text needs no counting.
  const parts =
    json.length < maxParts ? 0 : opened + count(json, NAME, maxParts) + count(json, ITEM, maxParts);
  if (parts >= maxParts) throw new AppError(tooLargeText, { status: 413 });
  const text = json.toString('utf8');
  if (opened > MAX_DEPTH && isNestedDeeper(text, MAX_DEPTH))
    throw new AppError(tooLargeText, { status: 400 });
  return parsePrintable(text);
}

/**
 * The fields of a server's JSON reply. There are none if the reply is missing, is a refusal or is not a JSON object.
 */
export function fieldsIn(reply: Pick<HttpReply, 'status' | 'body'> | undefined): Fields {
  if (!reply || !isSuccess(reply.status)) return {};
  try {
    return fieldsOf(parseOutsideJson(reply.body, ''));
  } catch {
    return {};
  }
}
