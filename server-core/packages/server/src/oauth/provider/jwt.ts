/** Signs JSON Web Tokens. */
import { sign } from 'node:crypto';
import { b64u } from '../secrets.ts';
import type { Algorithm, SigningKeys } from './keys.ts';

export function jwt(payload: object, alg: Algorithm, keys: SigningKeys): string {
  const { kid, key } = keys[alg];
  const input = [{ alg, typ: 'JWT', kid }, payload].map((part) => b64u(JSON.stringify(part))).join('.');
  // Tokens carry the two numbers of an ECDSA signature bare; RSA has but one form.
  const signature = sign('sha256', Buffer.from(input), { key, dsaEncoding: 'ieee-p1363' });
  return `${input}.${b64u(signature)}`;
}
