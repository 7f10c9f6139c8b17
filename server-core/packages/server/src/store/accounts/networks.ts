/** Which accounts have come from one network: many names of one person share what he may take. */
import { createHmac } from 'node:crypto';
import { networkOf } from '@tarvesk/basics/address-block';
import { randomHex } from '@tarvesk/crypto/bytes';
import { type StoreCore, textOrNull } from '../database/core.ts';
import { remembering } from '../database/remembering.ts';

/** So short that hundreds of networks have the same name: it tells nobody where somebody lives. */
const NAME_LENGTH = 4;
const MAX_KNOWN = 100_000;

export const networkOps = (core: StoreCore) => {
  function secret(): string {
    const kept = core._meta('networks-key');
    if (kept) return kept;
    const fresh = randomHex(32);
    core._meta('networks-key', fresh);
    return fresh;
  }

  return {
    networkName(address: string): string {
      const [widest = ''] = networkOf(address);
      return createHmac('sha256', secret()).update(widest).digest('hex').slice(0, NAME_LENGTH);
    },

    /** The name of the network in which the account was made; empty for accounts of older releases. */
    cameFrom: remembering(core, {
      name: 'accounts_changed',
      tables: ['accounts'],
      max: MAX_KNOWN,
      read: (userId: string): string =>
        textOrNull(
          core._get`SELECT data ->> 'network' AS network FROM accounts WHERE userId = ${userId}`?.network,
        ) ?? '',
    }),
  };
};
