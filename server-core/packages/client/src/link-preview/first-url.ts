/** Finds the link of a text that is worth a card. */

/** Names in letters of other alphabets take time that grows with the square of their length: half a million a minute. */
export const ADDRESS_UNITS = 8192;
export const LINK_RE = /https?:\/\/[^\s<>"']+|www\.[^\s<>"']+/i;
const CLOSING_MARKS = new Set(').,!?;:»”');
const LOCAL_HOST = /^(localhost|127\.|10\.|192\.168\.|169\.254\.|::1|\[::1|172\.(1[6-9]|2\d|3[01])\.)/i;

function withoutClosingMarks(link: string): string {
  let end = link.length;
  while (CLOSING_MARKS.has(link.charAt(end - 1))) end--;
  return link.slice(0, end);
}

/** Judged by the text of the address alone: no name is looked up. */
export const isOutsideLink = ({ protocol, hostname }: URL): boolean =>
  (protocol === 'http:' || protocol === 'https:') && hostname.includes('.') && !LOCAL_HOST.test(hostname);

/** Only the text's first link counts: when that is refused, a later one is not taken in its place. */
export function firstUrl(text: unknown): string | undefined {
  const found = LINK_RE.exec(String(text ?? ''))?.[0];
  if (!found || found.length > ADDRESS_UNITS) return undefined;
  const link = withoutClosingMarks(found);
  const url = URL.parse(/^www\./i.test(link) ? `https://${link}` : link);
  return url && isOutsideLink(url) ? url.href : undefined;
}
