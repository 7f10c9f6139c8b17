/** Signs JSON Web Tokens. */
import { sign } from 'node:crypto';
import { b64u } from '../secrets.ts';
import type { Algorithm, SigningKeys } from './keys.ts';

export function jwt(payload: object, alg: Algorithm, keys: SigningKeys): string {
  const { kid, key } = keys[alg];
  const input = [{ alg, typ: 'JWT', kid }, payload].map((part) => b64u(JSON.stringify(part))).join('.');
  // Sites expect the two numbers of an ECDSA signature one after the other, without a frame.
  const signature = sign('sha256', Buffer.from(input), { key, dsaEncoding: 'ieee-p1363' });
  return `${input}.${b64u(signature)}`;
}
