/**
 * Warns a user's devices of changes that may be somebody else's doing, such as a new device. Devices that are off hear
 * it when they connect.
 */
import type { AccountWarning } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { tokHash } from './tokens.ts';

/**
 * Call this in the transaction of the change. On a full disk the change could otherwise be stored without its warning.
 * `about` is the token of the login that made the change, which gets no warning.
 */
export function warnDevices(
  { store, live, pushWake, now }: Pick<Services, 'store' | 'live' | 'pushWake' | 'now'>,
  userId: string,
  event: AccountWarning,
  about?: string,
): void {
  const login = about ? tokHash(about) : null;
  const warning = { ...event, at: now() };
  const qid = store.pushWarning(userId, warning, login);
  store.database.afterwards(() => {
    live.warn(userId, { ...warning, type: 'account', qid }, login);
    pushWake.wakeAll(userId);
  });
}
