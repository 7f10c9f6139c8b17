/** Which accounts have come from one network: many names of one person share what he may take. */
import { createHmac } from 'node:crypto';
import { DAY_MS } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { num, type StoreCore, textOrNull } from '../database/core.ts';
import { keptSecret } from '../database/kept-secret.ts';
import { remembering } from '../database/remembering.ts';

/** So short that hundreds of networks have the same name: it tells nobody where somebody lives. */
const NAME_LENGTH = 4;
const MAX_KNOWN = 100_000;
/** Nobody makes accounts a month before he wants to take all the room. */
const NEW_MS = 30 * DAY_MS;

export const networkOps = (core: StoreCore) => {
  const originOf = remembering(core, {
    name: 'accounts_changed',
    tables: ['accounts'],
    max: MAX_KNOWN,
    read(userId: string) {
      const row = core._get`SELECT data ->> 'network' AS network, createdAt FROM accounts WHERE userId = ${userId}`;
      return { network: textOrNull(row?.network), since: num(row?.createdAt) };
    },
  });

  return {
    networkName(address: string): string {
      const [widest = ''] = networkOf(address);
      return createHmac('sha256', keptSecret(core, 'networks-key'))
        .update(widest)
        .digest('hex')
        .slice(0, NAME_LENGTH);
    },

    /**
     * The name of the network in which the account was made a short time ago. Null for older ones: a school that signed up behind
     * one address would share what is left for ever.
     */
    cameFrom(userId: string): string | null {
      const { network = null, since = 0 } = originOf(userId) ?? {};
      return Math.abs(core.now() - since) < NEW_MS ? network : null;
    },
  };
};
