/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { bankKey } from './key.ts';
import { nodeBinding } from './nodes.ts';
import { partner } from './partner.ts';
import { bankRegistration } from './registration.ts';
import { tovels } from './tovels.ts';
import { bankTransport } from './transport.ts';
import type { Bank } from './types.ts';
import { xmrWallets } from './xmr.ts';

function bank(c: Client) {
  const keys = bankKey(c);
  const registration = bankRegistration(c);
  const money = tovels(c);
  const transport = bankTransport(c);
  const bank: Bank = { ...keys.bank, ...registration.bank, ...money.bank, ...transport.bank };
  return { ...keys, ...registration, ...money, ...transport, bank };
}

export const walletFeatures = [bank, xmrWallets, partner, nodeBinding] as const;
