/** What a node does with its copy of a packet, by the answers of the nodes that should hold one. */
import type { LiveNode } from '../records/registry.ts';
import type { Answers } from './holders.ts';

export function verdictOn(
  msgId: string,
  target: readonly LiveNode[],
  nodeId: string,
  answers: ReadonlyMap<string, Answers>,
) {
  const holds = ({ relayId }: LiveNode): boolean =>
    relayId === nodeId || answers.get(relayId)?.present.has(msgId) === true;
  const holders = target.filter(holds);
  const isListed = target.some(({ relayId }) => relayId === nodeId);
  const isSettled = target.length > 0 && holders.length === target.length;

  // The first that holds the packet copies it. Nodes that have joined since may stand before it with empty hands.
  const isCopier = isListed ? holders[0]?.relayId === nodeId : holders.length === 0;
  // Silence is no answer, and whoever has seen the packet confirmed needs none.
  const lacks = (node: LiveNode) => !holds(node) && answers.get(node.relayId)?.acks.has(msgId) === false;
  return {
    /** All of them hold the packet. */
    isSettled,
    /** They do, and this node is none of them. */
    isSurplus: isSettled && !isListed,
    /** Who gets a copy from this node. */
    lacking: isCopier ? target.filter(lacks) : [],
  };
}
