/** Guards settings that are saved as a whole. A device must not undo what the user has just saved on another one. */
import { AppError } from '@tarvesk/basics';
import { fedHash } from '@tarvesk/network';
import { CHANGED_MEANWHILE } from '@tarvesk/wire';

/**
 * Throws when the stored settings have changed since the device read them. `replaces` is the hash of what it read. Apps
 * that don't send the hash replace whatever is stored.
 */
export function assertUnchanged(stored: unknown, replaces: unknown): void {
  if (typeof replaces !== 'string' || replaces === fedHash(stored)) return;
  throw new AppError('Настройки уже изменило другое устройство', { status: 409, code: CHANGED_MEANWHILE });
}
