/** Addresses of nodes and homeservers as strangers write them into their records. */
import { textOr } from '@tarvesk/basics';

/** The longest name with its scheme and port. Names in letters of other alphabets take time that grows with the square of their length. */
const MAX_ENDPOINT = 270;

/**
 * The address in its one usual form, without a slash at its end. Null for anything but http or https with a host and a
 * port: a path or a query would let its author choose what we ask of any server.
 */
export function webEndpoint(value: unknown): string | null {
  const text = textOr(value, '');
  if (text.length > MAX_ENDPOINT || !URL.canParse(text)) return null;
  const { protocol, username, password, pathname, origin } = new URL(text);
  const plain = !username && !password && pathname === '/' && !/[?#]/.test(text);
  return plain && (protocol === 'http:' || protocol === 'https:') ? origin : null;
}

/** The failure group of an address without a label: what lies in one domain is likely to fail together. */
export function groupOf(endpoint: unknown, otherwise = String(endpoint)): string {
  if (typeof endpoint !== 'string' || !URL.canParse(endpoint)) return otherwise;
  return new URL(endpoint).hostname.split('.').slice(-2).join('.') || otherwise;
}
