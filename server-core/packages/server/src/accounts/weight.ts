/** Limits the size of the keys, settings and profile texts that an account stores. */
import { AppError, KIB } from '@tarvesk/basics';
import { MAX_OWN_COPY } from '@tarvesk/wire';

/** The most characters of each kind of data, written as JSON. */
const MAX_WEIGHT = {
  /** The public keys of a device or an account. Others fetch them before their first message. */
  bundle: 64 * KIB,
  /** All texts of a profile together. The picture has a limit of its own. */
  profile: 64 * KIB,
  /** Privacy settings are read with each message to the user. Some people have to block thousands. */
  privacy: 256 * KIB,
  /** Sealed keys and settings, which only the user's own devices can open. */
  ownCopy: MAX_OWN_COPY,
} as const;

export function assertWeight(value: unknown, purpose: keyof typeof MAX_WEIGHT): void {
  const max = MAX_WEIGHT[purpose];
  const weight = typeof value === 'string' ? value.length : (JSON.stringify(value)?.length ?? 0);
  if (weight > max) throw new AppError(`Слишком много данных: не больше ${max / KIB} КБ`, { status: 413 });
}
