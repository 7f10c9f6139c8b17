import { fieldsOf } from '@tarvesk/basics';

/**
 * Whether a refused request may succeed later. If nobody answered, the server was busy, or a proxy sent an error page,
 * nothing was wrong with the request itself.
 */
export function mayPassLater(refusal: unknown): boolean {
  const { status } = fieldsOf(refusal);
  return typeof status !== 'number' || status === 408 || status === 429 || status >= 500;
}
