/** When a program looks for releases again: each at a moment of its own, so that they don't come to the mirrors together. */
import { HOUR_MS } from '@tarvesk/basics';

export const nextDelay = (): number => HOUR_MS + Math.floor(Math.random() * HOUR_MS);
