/** Finds the link of a text that is worth a card. */

/** The longest address that gets a card. Reading a host name of half a million Cyrillic letters would take a minute. */
export const ADDRESS_UNITS = 8192;
export const LINK_RE = /https?:\/\/[^\s<>"']+|www\.[^\s<>"']+/i;
const CLOSING_MARKS = new Set(').,!?;:»”');
const LOCAL_HOST = /^(localhost|127\.|10\.|192\.168\.|169\.254\.|::1|\[::1|172\.(1[6-9]|2\d|3[01])\.)/i;

function withoutClosingMarks(link: string): string {
  let end = link.length;
  while (CLOSING_MARKS.has(link.charAt(end - 1))) end--;
  return link.slice(0, end);
}

/** Whether the address leads out of the local network. Its text alone tells: no name is looked up. */
export const isOutsideLink = ({ protocol, hostname }: URL): boolean =>
  (protocol === 'http:' || protocol === 'https:') && hostname.includes('.') && !LOCAL_HOST.test(hostname);

/** The first link of a text. If that one can have no card, later links are not looked at. */
export function firstUrl(text: unknown): string | undefined {
  const found = LINK_RE.exec(String(text ?? ''))?.[0];
  if (!found || found.length > ADDRESS_UNITS) return undefined;
  const link = withoutClosingMarks(found);
  const url = URL.parse(/^www\./i.test(link) ? `https://${link}` : link);
  return url && isOutsideLink(url) ? url.href : undefined;
}
