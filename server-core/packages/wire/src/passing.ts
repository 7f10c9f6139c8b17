import { fieldsOf } from '@tarvesk/basics';

/** Whether the same request may succeed later: silence, a busy server and a proxy's page say nothing about what was asked. */
export function mayPassLater(refusal: unknown): boolean {
  const { status } = fieldsOf(refusal);
  return typeof status !== 'number' || status === 408 || status === 429 || status >= 500;
}
