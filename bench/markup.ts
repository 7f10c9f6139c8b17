/** The time to read a long message's markup, beside the time to look at each of its characters once. */
import { parseMarkup } from '@tarvesk/client/markup';
import { type BenchRow, beside, inTurn, millisecondsOf } from './row.ts';

const ROUNDS = 200;
const PARAGRAPH =
  'Привет, **Анна**! Вот __ссылка__: [документ](https://example.org/a_b), см. `npm test` и https://example.org/x__y.\n';
const TEXT = PARAGRAPH.repeat(Math.ceil(65_536 / PARAGRAPH.length));

function lookAtEach(): number {
  let sum = 0;
  for (let at = 0; at < TEXT.length; at++) sum += TEXT.charCodeAt(at);
  return sum;
}

export async function run(): Promise<BenchRow[]> {
  const { measured, bare } = await inTurn(ROUNDS, {
    measured: () => millisecondsOf(() => parseMarkup(TEXT)),
    bare: () => millisecondsOf(lookAtEach),
  });
  return [beside('markup of a message of 64 KiB', 'ms', measured, bare)];
}
