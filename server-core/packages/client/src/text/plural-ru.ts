/** The Russian plural: 1 минуту, 2 минуты, 5 минут. */
export type PluralForms = readonly [one: string, few: string, many: string];

export function pluralRu(n: number, [one, few, many]: PluralForms): string {
  const tens = n % 100;
  const units = n % 10;
  if (tens >= 11 && tens <= 14) return many;
  if (units === 1) return one;
  return units >= 2 && units <= 4 ? few : many;
}
