/** Reads a process's output line by line. Long lines are cut, since requests of strangers can cause them. */
import type { Readable } from 'node:stream';

const MOST_CHARACTERS = 4000;

export function eachLine(output: Readable | null, told: (line: string) => void): void {
  let begun = '';
  function tell(line: string): void {
    const text = line.slice(0, MOST_CHARACTERS).trimEnd();
    if (text) told(text);
  }
  // The stream joins a letter whose bytes come in two pieces.
  output?.setEncoding('utf8').on('data', (piece: string) => {
    const lines = (begun + piece).split(/\r?\n/);
    begun = lines.pop()?.slice(0, MOST_CHARACTERS) ?? '';
    lines.forEach(tell);
  });
  output?.on('end', () => tell(begun));
}
