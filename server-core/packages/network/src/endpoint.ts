/** Addresses of nodes and homeservers as strangers write them into their records. */
import { textOr } from '@tarvesk/basics';

/** The longest address that is read: a host name with scheme and port. A far longer text could hold up the process. */
const MAX_ENDPOINT = 270;

/**
 * Reads an address of scheme, host and port, without a slash at its end. Null for anything else: with a path or a
 * query, a stranger could choose what this program asks of any server.
 */
export function webEndpoint(value: unknown): string | null {
  const text = textOr(value, '');
  if (text.length > MAX_ENDPOINT || !URL.canParse(text)) return null;
  const { protocol, username, password, pathname, origin } = new URL(text);
  const plain = !username && !password && pathname === '/' && !/[?#]/.test(text);
  return plain && (protocol === 'http:' || protocol === 'https:') ? origin : null;
}

/** The domain of an address. Nodes in one domain are likely to fail together, so copies of a packet avoid sharing one. */
export function groupOf(endpoint: unknown, otherwise = String(endpoint)): string {
  if (typeof endpoint !== 'string' || !URL.canParse(endpoint)) return otherwise;
  return new URL(endpoint).hostname.split('.').slice(-2).join('.') || otherwise;
}
