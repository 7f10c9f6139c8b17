/** When a program looks for releases again: each at a moment of its own, so that they don't come to the mirrors together. */
const HOUR_MS = 60 * 60_000;

export const nextDelay = (): number => HOUR_MS + Math.floor(Math.random() * HOUR_MS);
