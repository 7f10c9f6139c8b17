/** Auto-delete periods in words and in milliseconds. An unknown period keeps messages for ever. */
import { customRetention, RETENTIONS, type RetentionUnit } from '@tarvesk/wire';
import { type PluralForms, pluralRu } from './text/plural-ru.ts';

export interface ParsedRetention {
  readonly n: number;
  readonly unit: RetentionUnit;
  /**
   * The period in milliseconds. `parseCustomRetention` gets seconds from `customRetention` and
   * multiplies them by 1000.
   */
  readonly ms: number;
}

type Key = string | null | undefined;

/**
 * `labelOf` picks one of these fields by its name, so a new kind of label needs a field here and
 * in each entry of `NAMED`.
 */
interface Labels {
  /** The Russian label, in the form that follows "через". */
  readonly ru: string;
  readonly short: string;
  readonly en: string;
}

const NAMED: ReadonlyMap<string, Labels> = new Map([
  ['forever', { ru: 'никогда', short: '∞', en: 'never' }],
  ['1y', { ru: '1 год', short: '1 год', en: '1 year' }],
  ['6mo', { ru: '6 месяцев', short: '6 мес', en: '6 months' }],
  ['3mo', { ru: '3 месяца', short: '3 мес', en: '3 months' }],
  ['1mo', { ru: '1 месяц', short: '1 мес', en: '1 month' }],
  ['2w', { ru: '2 недели', short: '2 нед', en: '2 weeks' }],
  ['1w', { ru: '1 неделю', short: '1 нед', en: '1 week' }],
  ['3d', { ru: '3 дня', short: '3 дня', en: '3 days' }],
  ['1d', { ru: '1 день', short: '1 день', en: '1 day' }],
]);

interface UnitWords {
  /**
   * The unit words are in the accusative, as after "через": "через 1 минуту", "через 2 минуты",
   * "через 5 минут".
   */
  readonly ru: PluralForms;
  readonly short: string;
  readonly en: readonly [one: string, many: string];
}

const UNITS: Readonly<Record<RetentionUnit, UnitWords>> = {
  m: { ru: ['минуту', 'минуты', 'минут'], short: 'мин', en: ['min', 'min'] },
  h: { ru: ['час', 'часа', 'часов'], short: 'ч', en: ['hour', 'hours'] },
  d: { ru: ['день', 'дня', 'дней'], short: 'дн', en: ['day', 'days'] },
};

/**
 * Null and undefined become an empty text, and spaces around a key are dropped before
 * `customRetention` judges it. Its null is passed on.
 */
export function parseCustomRetention(key: unknown): ParsedRetention | null {
  const custom = customRetention(String(key ?? '').trim());
  return custom && { n: custom.n, unit: custom.unit, ms: custom.seconds * 1000 };
}

/**
 * `Object.hasOwn` keeps inherited names such as "constructor" from passing as periods.
 */
const isNamed = (key: unknown): key is string => typeof key === 'string' && Object.hasOwn(RETENTIONS, key);

export const isRetentionKey = (key: unknown): boolean => isNamed(key) || parseCustomRetention(key) !== null;

/**
 * A named period is looked up first, then a custom one. A key that is neither gives infinity, so a
 * caller must be ready for a value that is not finite.
 */
export function retentionMs(key: unknown): number {
  const named = isNamed(key) ? RETENTIONS[key] : undefined;
  if (named !== undefined) return named * 1000;
  return parseCustomRetention(key)?.ms ?? Number.POSITIVE_INFINITY;
}

/**
 * Builds a key from a number and a unit: "5.9" and "d" become "5d". What is no number counts as 0.
 * The key is then parsed, and null comes back if the parser refuses it.
 */
export function makeCustomRetention(n: unknown, unit: string): string | null {
  const key = `${Math.trunc(Number(n)) || 0}${unit}`;
  return parseCustomRetention(key) && key;
}

/** The label of a period: a fixed one, or number and unit. An unknown period is shown as it is. */
function labelOf(key: Key, kind: keyof Labels, unitWord: (words: UnitWords, n: number) => string): string {
  // Fixed labels come first because they can differ from the composed ones: the short label of
  // "3d" is "3 дня" here, while the words in `UNITS` would make it "3 дн".
  const named = NAMED.get(key ?? '');
  if (named) return named[kind];
  const custom = parseCustomRetention(key);
  return custom ? `${custom.n} ${unitWord(UNITS[custom.unit], custom.n)}` : String(key ?? '');
}

export const retentionLabelRu = (key: Key): string => labelOf(key, 'ru', ({ ru }, n) => pluralRu(n, ru));
export const retentionShortRu = (key: Key): string => labelOf(key, 'short', ({ short }) => short);
/**
 * Only exactly 1 takes the first form.
 */
export const retentionLabelEn = (key: Key): string => labelOf(key, 'en', ({ en }, n) => en[n === 1 ? 0 : 1]);
