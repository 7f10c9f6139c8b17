/** Decodes the character references of HTML texts, such as "&amp;". */
const NAMED: Record<string, string> = {
  quot: '"',
  apos: "'",
  lt: '<',
  gt: '>',
  amp: '&',
  nbsp: ' ',
  shy: '',
  mdash: '—',
  ndash: '–',
  hellip: '…',
  laquo: '«',
  raquo: '»',
  ldquo: '“',
  rdquo: '”',
  lsquo: '‘',
  rsquo: '’',
  middot: '·',
  bull: '•',
  copy: '©',
  reg: '®',
  trade: '™',
  deg: '°',
  times: '×',
  euro: '€',
  pound: '£',
};

const character = (digits: string, radix: number): string =>
  String.fromCodePoint(Number.parseInt(digits, radix));

/** Decodes in several passes, as some pages encode their texts twice. Raises for a number above U+10FFFF. */
export const decodeReferences = (text: string): string =>
  text
    .replace(/&#x([0-9a-f]+);/gi, (_, digits: string) => character(digits, 16))
    .replace(/&#(\d+);/g, (_, digits: string) => character(digits, 10))
    .replace(/&([a-z]+);/gi, (whole, name: string) => {
      const key = name.toLowerCase();
      return Object.hasOwn(NAMED, key) ? (NAMED[key] ?? whole) : whole;
    });
