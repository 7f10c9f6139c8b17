/** Hides a part of each address in public lists of drives: owners recognise their own, and strangers can't reach any. */

const LOOPBACK = /^(?:127\.\d+\.\d+\.\d+|\[?::1\]?)(:\d+)?$/;
const IPV4 = /^(\d{1,3}\.\d{1,3})\.\d{1,3}\.\d{1,3}((?::\d+)?)$/;
const IPV6 = /^(\[?[0-9a-f]*:[0-9a-f]*):[^\]]*(.*)$/i;

export const withoutMapping = (address: string): string => address.replace(/^::ffff:/i, '');

export function maskAddr(address: unknown): string {
  const text = withoutMapping(
    String(address ?? '')
      .replace(/^\w+:\/\//, '')
      .replace(/\/.*$/s, ''),
  );
  const loopback = LOOPBACK.exec(text);
  if (loopback) return `localhost${loopback[1] ?? ''}`;
  return text.replace(IPV4, '$1.XX.XX$2').replace(IPV6, '$1:XX$2');
}
