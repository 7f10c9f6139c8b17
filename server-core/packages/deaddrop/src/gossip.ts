/** One round of gossip: the node announces itself to all others, and asks which nodes and homeservers they know. */
import { inParallel } from '@tarvesk/basics';
import type { NodeRecord } from '@tarvesk/network';
import { jsonPost, PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { Directory } from './records/directory.ts';
import type { Registry } from './records/registry.ts';

export interface GossipNeeds {
  registry: Registry;
  directory: Directory;
  peers: PeerClient;
  /** The addresses of the first nodes to ask, without a slash at the end. */
  seeds: () => readonly string[];
  ownUrl: string;
  /** Makes this node's record anew for each round. Its date shows the others that the node still runs. */
  ownRecord: () => NodeRecord;
}

const TIMEOUT_MS = 5000;
const AT_ONCE = 8;

export function createGossip({ registry, directory, peers, seeds, ownUrl, ownRecord }: GossipNeeds) {
  async function listOf(endpoint: string, path: string): Promise<unknown> {
    const answer = await peers.askJson({ endpoint, path, timeoutMs: TIMEOUT_MS, maxBytes: PEER_ANSWER.list });
    return (answer as { records?: unknown } | null)?.records;
  }

  async function talkTo(endpoint: string, own: NodeRecord): Promise<void> {
    await peers.ask({
      endpoint,
      path: '/registry/announce',
      ...jsonPost({ records: [own] }),
      timeoutMs: TIMEOUT_MS,
      maxBytes: PEER_ANSWER.health,
    });
    await registry.learn(await listOf(endpoint, '/registry/list'));
    await directory.learn(await listOf(endpoint, '/directory/list'));
  }

  /** Does one round. It never throws: a node that doesn't answer is asked again in the next round. */
  return async (): Promise<void> => {
    const own = ownRecord();
    registry.upsert(own);
    // Only the first address in a node's record is asked. A false record may list hundreds that belong to others.
    const known = new Set([...seeds(), ...registry.nodes().map(({ endpoint }) => endpoint)]);
    known.delete(ownUrl);
    await inParallel([...known], AT_ONCE, (endpoint) => talkTo(endpoint, own).catch(() => {}));
    await registry.prove();
  };
}
