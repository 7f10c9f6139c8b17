/** By which name an account keeps the network that it was made in: many accounts of one person share what he may take. */
import { createHmac } from 'node:crypto';
import { networkOf } from '@tarvesk/basics/address-block';
import type { StoreCore } from '../database/core.ts';
import { keptSecret } from '../database/kept-secret.ts';

/** So short that hundreds of networks have the same name: it tells nobody where somebody lives. */
const NAME_LENGTH = 4;

export const networkOps = (core: StoreCore) => ({
  networkName(address: string): string {
    const [widest = ''] = networkOf(address);
    return createHmac('sha256', keptSecret(core, 'networks-key'))
      .update(widest)
      .digest('hex')
      .slice(0, NAME_LENGTH);
  },
});
