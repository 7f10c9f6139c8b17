/** Decides when an account has to register at the wallet service again. The host app keeps the record. */
import { DAY_MS } from '@tarvesk/basics';

export const BANK_CHECK_RETRY_MS = DAY_MS;
export const BANK_CHECK_CONFIRM_MS = 30 * DAY_MS;

export interface BankCheckRecord {
  userId: string;
  /** When the account was last registered; 0: it is not registered. */
  registeredAt: number;
  /** When the account was first registered. Later failures don't change it. */
  firstAt: number;
  lastTry: number;
  /** Failures since the last success. */
  fails: number;
}

export function recordOf(rec: unknown, userId: string): Partial<BankCheckRecord> | null {
  const isOwn = typeof rec === 'object' && rec !== null && 'userId' in rec && rec.userId === userId;
  return isOwn ? (rec as Partial<BankCheckRecord>) : null;
}

export function bankCheckDue(rec: unknown, userId: string, now = Date.now()): boolean {
  const own = recordOf(rec, userId);
  if (!own) return true;
  const { registeredAt, lastTry } = own;
  if (registeredAt) return now - registeredAt >= BANK_CHECK_CONFIRM_MS;
  return !lastTry || now - lastTry >= BANK_CHECK_RETRY_MS;
}

export function bankCheckMark(rec: unknown, userId: string, ok: boolean, now = Date.now()): BankCheckRecord {
  const { firstAt = 0, fails = 0 } = recordOf(rec, userId) ?? {};
  return ok
    ? { userId, registeredAt: now, firstAt: firstAt || now, lastTry: now, fails: 0 }
    : { userId, registeredAt: 0, firstAt, lastTry: now, fails: fails + 1 };
}
