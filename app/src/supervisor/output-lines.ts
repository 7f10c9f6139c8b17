/** Whole lines of a process's output. Strangers' requests cause some of them, so none may grow without end. */
import type { Readable } from 'node:stream';

const MOST_CHARACTERS = 4000;

export function eachLine(output: Readable | null, told: (line: string) => void): void {
  let begun = '';
  function tell(line: string): void {
    const text = line.slice(0, MOST_CHARACTERS).trimEnd();
    if (text) told(text);
  }
  // Decoded as one stream: a letter may be cut between two reads.
  output?.setEncoding('utf8').on('data', (piece: string) => {
    const lines = (begun + piece).split(/\r?\n/);
    begun = lines.pop()?.slice(0, MOST_CHARACTERS) ?? '';
    lines.forEach(tell);
  });
  output?.on('end', () => tell(begun));
}
