/** One round of talk between nodes: each tells the others about itself and asks whom they know. */
import { inParallel } from '@tarvesk/basics';
import type { NodeRecord } from '@tarvesk/network';
import { jsonPost, PEER_ANSWER, type PeerClient } from '@tarvesk/platform';
import type { Directory } from './records/directory.ts';
import type { Registry } from './records/registry.ts';

export interface GossipNeeds {
  registry: Registry;
  directory: Directory;
  peers: PeerClient;
  /** Addresses to begin with, without a slash at their end. */
  seeds: () => readonly string[];
  ownUrl: string;
  /** A new one for each round: by its date the others know that this node lives. */
  ownRecord: () => NodeRecord;
}

const TIMEOUT_MS = 5000;
const AT_ONCE = 8;
/** Unknown authors that one answer may bring. Honest nodes show a few records at a time. */
const MOST_NEW = 200;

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
    await registry.learn(await listOf(endpoint, '/registry/list'), MOST_NEW);
    await directory.learn(await listOf(endpoint, '/directory/list'), MOST_NEW);
  }

  /** Never fails: who does not answer is left out until the next round. */
  return async (): Promise<void> => {
    const own = ownRecord();
    registry.upsert(own);
    // One each, which has answered for its node: a record could name hundreds that are somebody else's.
    const known = new Set([...seeds(), ...registry.nodes().map(({ endpoint }) => endpoint)]);
    known.delete(ownUrl);
    await inParallel([...known], AT_ONCE, (endpoint) => talkTo(endpoint, own).catch(() => {}));
    await registry.prove();
  };
}
