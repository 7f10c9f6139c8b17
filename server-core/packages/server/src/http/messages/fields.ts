/** Reading what clients and other homeservers put into their JSON. */
import type { Fields } from '../route.ts';

export const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Absent counts as empty. */
export const asText = (value: unknown): string => String(value ?? '');
