/** Numbers for the queries of journal and comments: what is none counts as the usual one. */
const whole = (value: unknown): number => {
  const number = Math.floor(Number(value));
  return Number.isFinite(number) ? number : 0;
};

export const positionOf = (value: unknown): number => Math.max(0, whole(value));

export const limitOf = (value: unknown, usual: number, max: number): number =>
  Math.min(max, Math.max(1, whole(value) || usual));
