/** Finds gifts by name, in Russian and English, whatever form the word is in. */

/** Endings of Russian and English words. The longest one that a word has is cut off. */
const ENDINGS = (
  'иями ями ами ого его ому ему ой ей ом ем ах ях ов ев ам ям ую юю ая яя ые ие ый ий ' + 'а я у ю ы и е о s'
).split(' ');
/** Words with fewer letters keep their ending. */
const MIN_WORD = 4;

interface NamedGift {
  readonly name?: unknown;
  readonly nameEn?: unknown;
  readonly emoji?: unknown;
}

const normal = (text: unknown): string =>
  String(text ?? '')
    .toLowerCase()
    .replaceAll('ё', 'е');

function stemOf(word: string): string {
  const ending = word.length < MIN_WORD ? undefined : ENDINGS.find((end) => word.endsWith(end));
  return ending ? word.slice(0, -ending.length) : word;
}

export const giftQueryStems = (query: unknown): string[] =>
  normal(query)
    .split(/[^\p{L}\p{N}]+/u)
    .map(stemOf)
    .filter(Boolean);

/** Whether a gift matches the query. A query without words finds all gifts. */
export function giftMatches(gift: NamedGift, query: unknown): boolean {
  const names = [gift.name, gift.nameEn, gift.emoji].map(normal).join(' ');
  return giftQueryStems(query).every((stem) => names.includes(stem));
}
