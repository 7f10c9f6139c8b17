/** The account's earnings: as an operator of nodes, exits and drives, and by referrals. */
import { AppError } from '@tarvesk/basics';
import { type Fields, isFields, listOf, parseJson } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { asSent, bankOperations } from './operations.ts';
import { balanceIn } from './tovels.ts';
import type { WalletMembers } from './types.ts';

const MAX_DETAILS = 500;

/** Reads a node's claim code and refuses obvious mistakes. The wallet service checks the node's signature. */
function readClaimCode(code: unknown): Fields {
  const base64 = String(code ?? '')
    .trim()
    .replaceAll('-', '+')
    .replaceAll('_', '/');
  let claim: unknown;
  try {
    claim = parseJson(atob(base64));
  } catch {
    // The text is no base64, and is refused below.
  }
  if (isFields(claim) && /^[0-9a-f]{64}$/i.test(String(claim.relayId)) && claim.sig) return claim;
  throw new AppError('Некорректный код привязки', { code: 'bad-request' });
}

export function earnings(c: Client) {
  const { order, pay, read } = bankOperations(c);

  return {
    async bindNode(code) {
      const { relayId, userId, sig } = readClaimCode(code);
      if (userId && userId !== c.userId)
        throw new AppError(`Код выписан для другого аккаунта (${userId})`, { code: 'bad-request' });
      const reply = await order('/api/nodes/bind', { relayId, sig });
      return { ok: true, relayId: reply.relayId };
    },

    async bankMyNodes() {
      try {
        const reply = await read('/api/nodes/mine', { userId: c.userId });
        return { balance: balanceIn(reply), nodes: listOf(reply.nodes) };
      } catch {
        return { balance: 0, nodes: [] };
      }
    },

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
