/** The key that signs at the wallet service: the same on every device that has the account's identity. */
import { AppError } from '@tarvesk/basics';
import { bytesToHex, concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Public, ed25519Sign, sha256 } from '@tarvesk/crypto/primitives';
import { assertOwnKeys } from '../account/key-backup.ts';
import type { Client } from '../types/client.ts';
import type { Bank, WalletMembers } from './types.ts';

export const walletKey = (identityKey: Uint8Array): Uint8Array =>
  sha256(concatBytes(identityKey, utf8('tarvesk/tovel-key')));

export function bankKey(c: Client) {
  return {
    tovelPubHex: () => bytesToHex(c.bank.key().pub),

    bank: {
      key() {
        // The wallet service keeps the first key that it gets for an account. A device without the account's keys would
        // send a wrong one.
        assertOwnKeys(c);
        if (!c.identity) throw new AppError('Нет ключей аккаунта', { code: 'keys-missing' });
        const priv = walletKey(c.identity.identityKey.priv);
        return { priv, pub: ed25519Public(priv) };
      },

      sign: (text, key = c.bank.key().priv) => bytesToHex(ed25519Sign(key, utf8(text))),
    },
  } satisfies Partial<WalletMembers> & { bank: Partial<Bank> };
}
