/** What the account earns as an operator of exits and drive nodes, and by referrals. */
import type { Client } from '../types/client.ts';
import { asSent, bankOperations } from './operations.ts';
import type { WalletMembers } from './types.ts';

const MAX_DETAILS = 500;

export function partner(c: Client) {
  const { order, pay, read } = bankOperations(c);

  return {
    partnerInfo: () => read('/api/partner', { userId: asSent(c.userId) }),
    partnerWithdraw: (tovels, details) =>
      pay('/api/partner/withdraw', {
        tovels: Math.floor(Number(tovels)) || 0,
        details: asSent(details).slice(0, MAX_DETAILS),
      }),
    partnerDeposit: (action) =>
      pay('/api/partner/deposit', { action: action === 'return' ? 'return' : 'lock' }),
    partnerDriveSettle: () => order('/api/partner/drive/settle'),
  } satisfies Partial<WalletMembers>;
}
