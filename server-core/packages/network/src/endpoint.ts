/** Addresses of nodes and homeservers as strangers write them into their records. */

/** Names in letters of other alphabets take time that grows with the square of their length: 500 kB five seconds. */
const MAX_CHARS = 2048;

/**
 * The address in its one usual form, without a slash at its end. Null for anything but http or https with a host and a
 * port: a path or a query would let its author choose what we ask of any server.
 */
export function webEndpoint(text: unknown): string | null {
  if (typeof text !== 'string' || text.length > MAX_CHARS || !URL.canParse(text)) return null;
  const { protocol, username, password, pathname, origin } = new URL(text);
  const plain = !username && !password && pathname === '/' && !/[?#]/.test(text);
  return plain && (protocol === 'http:' || protocol === 'https:') ? origin : null;
}

/** What of a record's endpoints can be asked. */
export function webEndpoints(endpoints: readonly unknown[]): string[] {
  return [...new Set(endpoints.map(webEndpoint).filter((endpoint) => endpoint !== null))];
}

/** The failure group of an address without a label: what lies in one domain is likely to fail together. */
export function groupOf(endpoint: unknown, otherwise = String(endpoint)): string {
  if (typeof endpoint !== 'string' || !URL.canParse(endpoint)) return otherwise;
  return new URL(endpoint).hostname.split('.').slice(-2).join('.') || otherwise;
}
