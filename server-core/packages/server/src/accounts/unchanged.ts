/** Guards settings that are replaced whole: no device may undo what another one of the user has just saved. */
import { AppError } from '@tarvesk/basics';
import { fedHash } from '@tarvesk/network';
import { CHANGED_MEANWHILE } from '@tarvesk/wire';

/**
 * Throws when the stored settings are not those that the device has read. `replaces` is their hash. Apps that don't
 * send it replace whatever is stored.
 */
export function assertUnchanged(stored: unknown, replaces: unknown): void {
  if (typeof replaces !== 'string' || replaces === fedHash(stored)) return;
  throw new AppError('Настройки уже изменило другое устройство', { status: 409, code: CHANGED_MEANWHILE });
}
