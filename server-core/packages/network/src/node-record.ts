/** How a node describes itself to everybody else, signed with its own key. */
import { groupOf } from './endpoint.ts';
import { isShortRecord, isSignedText, signText } from './signature.ts';

export interface NodeRecord {
  /** The node's public key, 64 hex digits. */
  relayId: string;
  /** Whatever the node wrote there; `webEndpoint` says whether it can be asked. */
  endpoints: readonly unknown[];
  addedAt: number;
  /** The operator's label for nodes that fail together. */
  group?: string;
  sig: string;
}

/** The record of a node that stays out of the public lists; its operator hands it to homeservers himself. */
export type BridgeTicket = NodeRecord;

export interface NodeKeys {
  priv: Uint8Array;
  nodeId: string;
}

/** The members in the order in which they are signed and written. */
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

/** Whether it can be read as a record, whoever wrote it. */
export function isNodeRecord(value: unknown): value is NodeRecord {
  if (!isShortRecord(value)) return false;
  const { relayId, endpoints, addedAt, group, sig } = value as Partial<Record<keyof NodeRecord, unknown>>;
  if (typeof relayId !== 'string' || !Array.isArray(endpoints) || typeof addedAt !== 'number') return false;
  return typeof sig === 'string' && (group === undefined || typeof group === 'string');
}

/** Says who wrote the record, not whether its addresses are usable. Never fails. */
export const verifyRecord = (value: unknown): value is NodeRecord =>
  isNodeRecord(value) && isSignedText(value.relayId, value.sig, signedText(value));

/** The label that the operator signed; without one, the domain of the node's address. */
export const groupOfNode = ({ relayId, endpoints, group }: NodeRecord): string =>
  group || groupOf(endpoints[0], relayId.slice(0, 6));
