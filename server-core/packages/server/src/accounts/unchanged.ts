/** What devices keep together and replace whole: none of them may undo what another one has just written. */
import { AppError } from '@tarvesk/basics';
import { fedHash } from '@tarvesk/network';
import { CHANGED_MEANWHILE } from '@tarvesk/wire';

/** `replaces`: the hash of what the device has read. Without it the write is meant to replace anything. */
export function assertUnchanged(stored: unknown, replaces: unknown): void {
  if (typeof replaces !== 'string' || replaces === fedHash(stored)) return;
  throw new AppError('Настройки уже изменило другое устройство', { status: 409, code: CHANGED_MEANWHILE });
}
