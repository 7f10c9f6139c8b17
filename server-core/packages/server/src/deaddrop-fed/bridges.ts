/** Reads the tickets of private nodes, which stand in no public list. Their operators give them to chosen homeservers. */
import { groupOf, verifyRecord } from '@tarvesk/network';
import { isFields, listOf } from '@tarvesk/wire';
import type { DropNode } from './nodes.ts';

/** Reads a ticket. Null when it has a wrong signature or names no address. */
function toBridge(item: unknown): DropNode | null {
  if (!isFields(item)) return null;
  const { relayId, sig, endpoint, endpoints } = item;
  if (typeof relayId !== 'string' || !relayId || (sig && !verifyRecord(item))) return null;
  const [first] = listOf(endpoints);
  const address = String((sig ? first : endpoint || first) ?? '').replace(/\/$/, '');
  return address ? { relayId, endpoint: address, group: groupOf(address), bridge: true } : null;
}

/** Puts the given bridges among the known ones and tells how many are new. */
export function addBridges(known: Map<string, DropNode>, list: readonly unknown[]): number {
  const before = known.size;
  for (const bridge of list.map(toBridge)) if (bridge) known.set(bridge.relayId, bridge);
  return known.size - before;
}
