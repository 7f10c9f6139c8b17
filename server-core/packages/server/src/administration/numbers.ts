/** A whole number of an administrator's form: what can't be read gives `otherwise`, and the rest is held in bounds. */
export const wholeWithin = (value: unknown, otherwise: number, min: number, max: number): number =>
  Math.min(max, Math.max(min, Math.trunc(Number(value)) || otherwise));
