/** Ids as a request may list them. */
import { textsOf } from '@tarvesk/wire';

/** Each once, empty ones and other values left out, and no more than `max`. */
export const cleanIds = (ids: unknown, max: number): string[] => [...new Set(textsOf(ids))].slice(0, max);
