/**
 * Computes which nodes hold the copies of a packet. Homeservers and nodes that know the same nodes get the same list
 * without asking each other. A node that comes or goes moves only its own share of the packets.
 */
import { utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export interface PlacementCandidate {
  relayId: string;
  /** A node of twice the weight comes first twice as often. Homeservers and nodes set none, so that their lists agree. */
  weight?: number;
  /** Nodes of one group are likely to fail together. */
  group?: string | undefined;
}

export const DEFAULT_COPIES = 4;

const LEAST_WEIGHT = 1e-9;
/** The largest hash. It is below 1, since the score divides by its logarithm, and that of 1 is 0. */
const MOST = 1 - 1e-12;

function unitHash(msgId: string, relayId: string): number {
  const digest = sha256(utf8(`${msgId}|${relayId}`));
  let value = 0;
  for (let i = 0; i < 6; i++) value = value * 256 + (digest[i] ?? 0);
  return Math.min((value + 1) / 2 ** 48, MOST);
}

const scoreOf = (msgId: string, { relayId, weight = 1 }: PlacementCandidate): number =>
  (weight > 0 ? weight : LEAST_WEIGHT) / -Math.log(unitHash(msgId, relayId));

/**
 * Chooses nodes for a packet and returns their `relayId`s, the first choice first. Two nodes of one group are chosen
 * only when there are too few groups.
 */
export function placement(
  msgId: string,
  nodes: readonly PlacementCandidate[],
  copies = DEFAULT_COPIES,
): string[] {
  // The sort is stable: nodes with equal scores keep their order, which all sides rely on.
  const ranked = nodes
    .map((node) => ({ node, score: scoreOf(msgId, node) }))
    .sort((a, b) => b.score - a.score)
    .map(({ node }) => node);

  const chosen = new Set<string>();
  const groups = new Set<string>();
  for (const { relayId, group } of ranked) {
    if (chosen.size >= copies) break;
    if (group && groups.has(group)) continue;
    chosen.add(relayId);
    if (group) groups.add(group);
  }
  for (const { relayId } of ranked) {
    if (chosen.size >= copies) break;
    chosen.add(relayId);
  }
  return [...chosen];
}
