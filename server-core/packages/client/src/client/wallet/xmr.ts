/** Monero wallets that the wallet service keeps for the account. */
import type { Client } from '../types/client.ts';
import { asSent, bankOperations, wholeAmount } from './operations.ts';
import type { WalletMembers } from './types.ts';

export function xmrWallets(c: Client) {
  const { order, pay } = bankOperations(c);
  const ofWallet = (what: string) => (walletId: unknown) =>
    order(`/api/xmr/wallet/${what}`, { walletId: asSent(walletId) });

  return {
    xmrWalletCreate: (label) => order('/api/xmr/wallet/create', { label: asSent(label) }),
    xmrWalletList: () => order('/api/xmr/wallet/list'),
    xmrWalletRename: (walletId, label) =>
      order('/api/xmr/wallet/rename', { walletId: asSent(walletId), label: asSent(label) }),
    xmrWalletAddress: ofWallet('address'),
    xmrWalletHistory: ofWallet('history'),

    xmrSendInternal: async ({ fromWalletId, toUser, toWalletId, amount }) =>
      pay('/api/xmr/send/internal', {
        fromWalletId: asSent(fromWalletId),
        toUser: asSent(toUser),
        toWalletId: asSent(toWalletId),
        amount: wholeAmount(amount),
      }),
    xmrSendExternal: async ({ fromWalletId, address, amount }) =>
      pay('/api/xmr/send/external', {
        fromWalletId: asSent(fromWalletId),
        address: asSent(address),
        amount: wholeAmount(amount),
      }),

    xmrResolve: (username) => order('/api/xmr/resolve', { username: asSent(username) }),
  } satisfies Partial<WalletMembers>;
}
