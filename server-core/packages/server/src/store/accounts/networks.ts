/**
 * Gives networks short names. Each new account keeps the name of the network that it was made in, so that one person
 * with many accounts gets no more room than others.
 */
import { createHmac } from 'node:crypto';
import { networkOf } from '@tarvesk/basics/address-block';
import type { StoreCore } from '../database/core.ts';
import { keptSecret } from '../database/kept-secret.ts';

/** Hundreds of networks share each name, so it doesn't tell where somebody lives. */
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
