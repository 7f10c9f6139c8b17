/** The last lines of the log, as the application keeps them. */
import { at } from './page.ts';

const MOST_LINES = 500;
const NEAR_PX = 20;

export function addLine(line: string): void {
  const panel = at('log');
  // The log follows only while its end is in sight: somebody who has scrolled up is reading.
  const isAtEnd = panel.scrollHeight - panel.clientHeight - panel.scrollTop < NEAR_PX;
  panel.append(`${line}\n`);
  if (panel.childNodes.length > MOST_LINES) panel.firstChild?.remove();
  if (isAtEnd) panel.scrollTop = panel.scrollHeight;
}

export function showLines(lines: readonly string[]): void {
  const panel = at('log');
  panel.replaceChildren(...lines.map((line) => `${line}\n`));
  panel.scrollTop = panel.scrollHeight;
}
