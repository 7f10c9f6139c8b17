/** The features of this folder. */
import { area } from '../area.ts';
import { bankKey } from './key.ts';
import { nodeBinding } from './nodes.ts';
import { partner } from './partner.ts';
import { bankRegistration } from './registration.ts';
import { tovels } from './tovels.ts';
import { bankTransport } from './transport.ts';
import { xmrWallets } from './xmr.ts';

export const walletFeatures = [
  area('bank', { open: [bankKey, bankRegistration, tovels, bankTransport] }),
  xmrWallets,
  partner,
  nodeBinding,
] as const;
