/** One line that says what a large inbox page was made of, for the host's diagnostics. */
import type { ReceivedEnvelope } from '../../types/envelope.ts';
import type { ClientEvent } from '../../types/events.ts';

const MOST = 6;

export interface Processed {
  envelope: ReceivedEnvelope;
  item: ClientEvent;
}

const contentOf = ({ item }: Processed): string => (item.error ? 'error' : (item.kind ?? '?'));
const sourceOf = ({ envelope: { from, fromDevice } }: Processed, userId: string): string =>
  (from === userId ? 'я' : 'другие') + (fromDevice ? `/${String(fromDevice).slice(0, 12)}` : '');

function mostFrequent(keys: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1);
  return [...counts]
    .sort(([, a], [, b]) => b - a)
    .slice(0, MOST)
    .map(([key, count]) => `${key}×${count}`)
    .join(' ');
}

export function composition(rows: readonly Processed[], userId: string): string {
  const fresh = rows.filter(({ item }) => item.kind !== 'dup');
  const repeats = rows.length - fresh.length;
  const content = mostFrequent(fresh.map(contentOf));
  const sources = mostFrequent(fresh.map((row) => sourceOf(row, userId)));
  return `[sync] состав: ${content}${repeats ? ` повторы×${repeats}` : ''} · от: ${sources}`;
}
