/** Logs a repeated line once in ten minutes, with the number of repetitions: a full disk would cause thousands. */
import { BoundedMap } from '@tarvesk/basics';

const QUIET_MS = 10 * 60_000;
const MAX_LINES = 1000;
/** Some lines quote strangers. Each is cut and put on one line, else a part of the quote could pass for another line. */
const MAX_LENGTH = 1000;

export function quietLog(print: (line: string) => void, now: () => number): (line: string) => void {
  const said = new BoundedMap<string, { at: number; silenced: number }>({ max: MAX_LINES });
  return (text) => {
    const start = text.slice(0, MAX_LENGTH).replace(/[\p{C}\s]+/gu, ' ');
    const line = text.length > MAX_LENGTH ? `${start}…` : start;
    const last = said.get(line);
    if (last && Math.abs(now() - last.at) < QUIET_MS) {
      last.silenced++;
      return;
    }
    said.set(line, { at: now(), silenced: 0 });
    print(last?.silenced ? `${line} (и ещё ${last.silenced} раз)` : line);
  };
}
