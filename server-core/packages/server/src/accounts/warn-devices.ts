/** Tells an account's devices what may be somebody else's doing: at once, or as soon as they wake up or connect. */
import type { AccountWarning } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { tokHash } from './tokens.ts';

/** `about`: the token of a login that it tells of, and that needn't hear of itself. */
export const warnDevices = (...warning: Parameters<typeof noteWarning>): void => noteWarning(...warning)();

/**
 * Stores the warning: in one transaction with what it tells of, or a full disk could take the one and refuse the other.
 * What it gives tells the devices.
 */
export function noteWarning(
  { store, live, pushWake, now }: Pick<Services, 'store' | 'live' | 'pushWake' | 'now'>,
  userId: string,
  event: AccountWarning,
  about?: string,
): () => void {
  const login = about ? tokHash(about) : null;
  const warning = { ...event, at: now() };
  const qid = store.pushWarning(userId, warning, login);
  return () => {
    live.warn(userId, { ...warning, type: 'account', qid }, login);
    pushWake.wakeAll(userId);
  };
}
