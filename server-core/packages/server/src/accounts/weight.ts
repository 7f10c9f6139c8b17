/** What an account stores for its devices and its friends weighs no more than its purpose needs. */
import { AppError, KIB } from '@tarvesk/basics';
import { MAX_OWN_COPY } from '@tarvesk/wire';

/** In characters of JSON. */
const MAX_WEIGHT = {
  /** The keys of one device, or of the account: others fetch them before they write. */
  bundle: 64 * KIB,
  /** All texts of a profile together; the picture has its own bound. */
  profile: 64 * KIB,
  /** Read with each message to him. Some people have to block thousands. */
  privacy: 256 * KIB,
  /** What only the user's own devices read, sealed: keys and settings. */
  ownCopy: MAX_OWN_COPY,
} as const;

export function assertWeight(value: unknown, purpose: keyof typeof MAX_WEIGHT): void {
  const max = MAX_WEIGHT[purpose];
  const weight = typeof value === 'string' ? value.length : (JSON.stringify(value)?.length ?? 0);
  if (weight > max) throw new AppError(`Слишком много данных: не больше ${max / KIB} КБ`, { status: 413 });
}
