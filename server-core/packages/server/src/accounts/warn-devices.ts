/** Tells an account's devices what may be somebody else's doing: at once, or as soon as they wake up or connect. */
import type { AccountWarning } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { tokHash } from './tokens.ts';

/**
 * Call it in one transaction with what it tells of, or a full disk could take the one and refuse the other. `about`: the token of a
 * login that it tells of, and that needn't hear of itself.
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
