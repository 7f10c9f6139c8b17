/** A node's description of itself, signed with its own key. */
import { groupOf } from './endpoint.ts';
import { isShortRecord, isSignedText, signText } from './signature.ts';

export interface NodeRecord {
  /** The node's public key, 64 hex digits. */
  relayId: string;
  /** The node's addresses, unchecked: it may write anything here. `webEndpoint` says whether an address can be used. */
  endpoints: readonly unknown[];
  addedAt: number;
  /** The operator's label. Nodes with one label are likely to fail together. */
  group?: string;
  sig: string;
}

/** The record of a node that stays out of the public lists; its operator hands it to homeservers himself. */
export type BridgeTicket = NodeRecord;

export interface NodeKeys {
  priv: Uint8Array;
  nodeId: string;
}

/** The text under the signature: the record's fields in this order. */
function signedText({ relayId, endpoints, addedAt, group }: Omit<NodeRecord, 'sig'>): string {
  return JSON.stringify(group ? { relayId, endpoints, addedAt, group } : { relayId, endpoints, addedAt });
}

export function makeRecord(
  { priv, nodeId }: NodeKeys,
  endpoints: readonly string[],
  addedAt = 0,
  group = '',
): NodeRecord {
  const record = {
    relayId: nodeId,
    endpoints: [...endpoints],
    addedAt: addedAt || Date.now(),
    ...(group && { group }),
  };
  return { ...record, sig: signText(priv, signedText(record)) };
}

/** Checks the types of a record, not its signature. */
export function isNodeRecord(value: unknown): value is NodeRecord {
  if (!isShortRecord(value)) return false;
  const { relayId, endpoints, addedAt, group, sig } = value as Partial<Record<keyof NodeRecord, unknown>>;
  if (typeof relayId !== 'string' || !Array.isArray(endpoints) || typeof addedAt !== 'number') return false;
  return typeof sig === 'string' && (group === undefined || typeof group === 'string');
}

/** Whether the node itself has signed the record. Its addresses may still be unusable. Never throws. */
export const verifyRecord = (value: unknown): value is NodeRecord =>
  isNodeRecord(value) && isSignedText(value.relayId, value.sig, signedText(value));

/** A node's group is the label that its operator set, or else the domain of its address. */
export const groupOfNode = ({ relayId, endpoints, group }: NodeRecord): string =>
  group || groupOf(endpoints[0], relayId.slice(0, 6));
