/** Addresses of drives and their nodes as everybody may see them: enough to tell one's own apart, too little to find any. */

const LOOPBACK = /^(?:127\.\d+\.\d+\.\d+|\[?::1\]?)(:\d+)?$/;
const IPV4 = /^\d{1,3}((?:\.\d{1,3}){3}(?::\d+)?)$/;

export const withoutMapping = (address: string): string => address.replace(/^::ffff:/i, '');

export function maskAddr(address: unknown): string {
  const text = withoutMapping(
    String(address ?? '')
      .replace(/^\w+:\/\//, '')
      .replace(/\/.*$/s, ''),
  );
  const loopback = LOOPBACK.exec(text);
  if (loopback) return `localhost${loopback[1] ?? ''}`;
  const ipv4 = IPV4.exec(text);
  if (ipv4) return `XX${ipv4[1]}`;
  return text.split(':').length > 2 ? text.replace(/^(\[?)[0-9a-f]{1,4}:/i, '$1XX:') : text;
}
