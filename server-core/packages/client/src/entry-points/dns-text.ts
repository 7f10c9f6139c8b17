/** Writes the document with the network's addresses as the text of a DNS record, and reads it there. */
import { b64uToBytes, bytesToB64u } from '@tarvesk/crypto/base64';
import { utf8 } from '@tarvesk/crypto/bytes';
import { type Fields, isFields, listOf, parseJson, textOr } from '@tarvesk/wire';

export { b64uToBytes, bytesToB64u };

/** DNS records hold a text in pieces of no more characters than this. */
const MAX_PIECE = 255;
const TXT = 16;

export function encodeTxt(doc: object): { text: string; parts: string[] } {
  const text = bytesToB64u(utf8(JSON.stringify(doc)));
  return { text, parts: text.match(new RegExp(`.{1,${MAX_PIECE}}`, 'g')) ?? [] };
}

/** Reads the document from the text of a DNS record; null when that holds none. */
export function decodeTxt(text: unknown): Fields | null {
  try {
    const bytes = b64uToBytes(textOr(text, '').replace(/\s+/g, ''));
    const doc = parseJson(new TextDecoder().decode(bytes));
    return isFields(doc) ? doc : null;
  } catch {
    return null;
  }
}

/** The first document in the answer of a DNS resolver. */
export function parseDohTxt(answer: unknown): Fields | null {
  for (const record of listOf(isFields(answer) && answer.Answer)) {
    if (!isFields(record) || (record.type !== TXT && record.type !== 'TXT')) continue;
    const data = textOr(record.data, '');
    const pieces = Array.from(data.matchAll(/"([^"]*)"/g), ([, piece]) => piece);
    const doc = decodeTxt(pieces.length > 0 ? pieces.join('') : data);
    if (doc) return doc;
  }
  return null;
}
