/** The code by which an operator binds his node to his account. The node signs it for that account alone. */
import { bytesToB64u } from '@tarvesk/crypto/base64';
import { utf8 } from '@tarvesk/crypto/bytes';
import type { NodeKeys } from './node-record.ts';
import { signText } from './signature.ts';

const claimText = (relayId: string, userId: string): string =>
  `tarvesk/dd/node-claim/v1:${relayId}:${userId}`;

export const nodeClaimMsg = (relayId: string, userId: string): Uint8Array => utf8(claimText(relayId, userId));

export const signNodeClaim = (nodeKey: Uint8Array, relayId: string, userId: string): string =>
  signText(nodeKey, claimText(relayId, userId));

export function makeNodeClaimCode({ priv, nodeId: relayId }: NodeKeys, userId: string): string {
  const claim = { relayId, userId, sig: signNodeClaim(priv, relayId, userId) };
  return bytesToB64u(utf8(JSON.stringify(claim)));
}
