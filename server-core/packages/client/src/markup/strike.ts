/** Strikes a whole message through, line by line, and takes that back. */
import { parseMarkup } from './blocks.ts';
import { FENCE } from './types.ts';

const STRUCK_LINE = /^(\s*)~~(.*)~~(\s*)$/s;

const isBlank = (line: string): boolean => line.trim() === '';

function isStruck(line: string): boolean {
  if (!STRUCK_LINE.test(line)) return false;
  const [block, ...more] = parseMarkup(line.trim());
  return more.length === 0 && block?.t === 'p' && block.c.length === 1 && block.c[0]?.t === 's';
}

export function isStruckAll(text?: string | null): boolean {
  const lines = (text ?? '').split('\n').filter((line) => !isBlank(line));
  return lines.length > 0 && lines.every(isStruck);
}

const strike = (line: string): string =>
  isBlank(line) || line.trimStart().startsWith(FENCE) ? line : `~~${line.replaceAll('~~', '')}~~`;

const unstrike = (line: string): string => line.replace(STRUCK_LINE, '$1$2$3');

export const toggleStrikeAll = (text?: string | null): string =>
  (text ?? '')
    .split('\n')
    .map(isStruckAll(text) ? unstrike : strike)
    .join('\n');
