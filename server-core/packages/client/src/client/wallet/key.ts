/** The key that signs at the wallet service: the same on every device that has the account's identity. */
import { bytesToHex, concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Public, ed25519Sign, sha256 } from '@tarvesk/crypto/primitives';
import { assertOwnKeys } from '../account/key-backup.ts';
import type { Client } from '../types/client.ts';
import type { BankKey } from './types.ts';

type Needs = Pick<Client, 'identity' | '_keysMissing' | '_tovelKey'>;

export function bankKey(c: Needs): BankKey {
  let known: { identity: unknown; pair: ReturnType<BankKey['_tovelKey']> } | null = null;

  return {
    _tovelKey() {
      // The service keeps the first key it sees, so keys that stand in for the account's must never get there.
      assertOwnKeys(c);
      if (!c.identity) throw new Error('Нет ключей аккаунта');
      if (known?.identity !== c.identity) {
        const priv = sha256(concatBytes(c.identity.identityKey.priv, utf8('tarvesk/tovel-key')));
        known = { identity: c.identity, pair: { priv, pub: ed25519Public(priv) } };
      }
      return known.pair;
    },
    tovelPubHex: () => bytesToHex(c._tovelKey().pub),
    _bankSign: (text) => bytesToHex(ed25519Sign(c._tovelKey().priv, utf8(text))),
  };
}
