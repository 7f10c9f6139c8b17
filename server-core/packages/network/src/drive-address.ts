/** Hides the first part of each address in public lists of drives: owners recognise theirs, and strangers reach none. */

const LOOPBACK = /^(?:127\.\d+\.\d+\.\d+|\[?::1\]?)(:\d+)?$/;
const IPV4 = /^\d{1,3}(?=(?:\.\d{1,3}){3}(?::\d+)?$)/;
const IPV6 = /^(\[?)[0-9a-f]{1,4}(?=:[0-9a-f]*:[0-9a-f:]*\]?(?::\d+)?$)/i;

export const withoutMapping = (address: string): string => address.replace(/^::ffff:/i, '');

export function maskAddr(address: unknown): string {
  const text = withoutMapping(
    String(address ?? '')
      .replace(/^\w+:\/\//, '')
      .replace(/\/.*$/s, ''),
  );
  const loopback = LOOPBACK.exec(text);
  if (loopback) return `localhost${loopback[1] ?? ''}`;
  return text.replace(IPV4, 'XX').replace(IPV6, '$1XX');
}
