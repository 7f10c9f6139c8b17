import { fieldsOf } from '@tarvesk/basics';

/**
 * Whether the same request may succeed later. Silence, a busy server and a proxy's error page say nothing about the request.
 */
export function mayPassLater(refusal: unknown): boolean {
  const { status } = fieldsOf(refusal);
  return typeof status !== 'number' || status === 408 || status === 429 || status >= 500;
}
