/** Registers the account and its wallet key at the wallet service. */
import { CLIENT } from '@tarvesk/wire';
import { formerIdentityKeys } from '../account/former-keys.ts';
import type { Client } from '../types/client.ts';
import { walletKey } from './key.ts';
import { type BankCheckRecord, bankCheckDue, bankCheckMark, recordOf } from './roll-call.ts';
import type { Bank, WalletMembers } from './types.ts';

export function bankRegistration(c: Client) {
  /** The identity whose wallet key is registered. After a change of keys, the new one has to be registered. */
  let registered: unknown = null;

  /** Tries each of the account's keys: the service takes a new key only if the registered one has signed. */
  async function put(body: string, [key, ...others]: readonly Uint8Array[]): Promise<Response> {
    const headers = { 'content-type': 'application/json', 'x-sig': c.bank.sign(body, key) };
    const response = await c.bank.fetch('/api/directory/register', { method: 'POST', headers, body });
    return response.status === 401 && others.length > 0 ? put(body, others) : response;
  }

  async function register(): Promise<boolean> {
    const { identity, userId } = c;
    const tovelPubKey = c.tovelPubHex();
    // The homeserver gets the key first, as the wallet service may ask there whether the key is right.
    if (c.token) await c._post(`${CLIENT}tovel-key`, { tovelPub: tovelPubKey }).catch(() => {});
    const body = JSON.stringify({ userId, tovelPubKey, displayName: c.name, listed: true });
    const { ok, status } = await put(body, [c.bank.key().priv, ...formerIdentityKeys(c).map(walletKey)]);
    const isOnRecord = ok || status === 401;
    registered = isOnRecord ? identity : null;
    if (status === 401 || status === 409) c.delivery.emit({ kind: 'bank-conflict', userId, at: Date.now() });
    return isOnRecord;
  }

  return {
    async bankRegister() {
      if (c._keysMissing) return false;
      try {
        return await register();
      } catch {
        // Messaging never depends on the wallet service.
        return false;
      }
    },

    async bankCheckIn(rec, now = Date.now()) {
      const { userId } = c;
      if (bankCheckDue(rec, userId, now)) {
        const ok = await c.bankRegister();
        return { rec: bankCheckMark(rec, userId, ok, now), ran: true, ok };
      }
      const ok = Boolean(recordOf(rec, userId)?.registeredAt);
      // The account's keys have changed, and the host's record doesn't tell which of them is registered. So it is
      // registered again.
      if (c.formerKeys.length > 0) await c.bankRegister();
      else if (ok) registered = c.identity;
      return { rec: rec as BankCheckRecord, ran: false, ok };
    },

    bank: {
      async ensureRegistered() {
        if (!registered || registered !== c.identity) await c.bankRegister();
      },
    },
  } satisfies Partial<WalletMembers> & { bank: Partial<Bank> };
}
