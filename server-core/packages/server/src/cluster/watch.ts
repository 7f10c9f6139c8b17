/** Knows which of the other nodes answer, since when the others are silent, and the public keys of all. */
import { errorMessage } from '@tarvesk/basics';
import { asText, DISCOVERY_PATH, fieldsOf, parseJson } from '@tarvesk/wire';
import type { NodeDialer } from './dialer.ts';
import type { Topology } from './nodes.ts';
import type { Peer } from './transport.ts';

const KEY_MS = 5000;
const HEALTH_MS = 4000;

interface WatchNeeds {
  readonly topology: Topology;
  readonly dial: NodeDialer;
  readonly now: () => number;
  readonly log: (line: string) => void;
}

export function createWatch({ topology, dial, now, log }: WatchNeeds) {
  const { ids, selfIp, urlOf } = topology;
  const peers = new Map(
    ids.filter((id) => id !== selfIp).map((id): [string, Peer] => [id, { url: urlOf(id), pub: '' }]),
  );

  async function learnKey(id: string, peer: Peer): Promise<void> {
    if (peer.pub) return;
    const reply = await dial(peer, DISCOVERY_PATH, { timeoutMs: KEY_MS }).catch(() => null);
    const key = asText(fieldsOf(fieldsOf(parseJson(reply?.body ?? '')).keys).ed);
    if (!/^[\da-f]{64}$/i.test(key)) return;
    peer.pub = key;
    log(`[cluster] ключ соседа резолвнут: ${id}`);
  }

  async function checkHealth(id: string, peer: Peer): Promise<void> {
    let problem = '';
    try {
      const { status } = await dial(peer, '/health', { timeoutMs: HEALTH_MS });
      if (status < 200 || status >= 500) problem = `HTTP ${status}`;
    } catch (error) {
      problem = errorMessage(error);
    }
    if (problem && !peer.silentSince) log(`[cluster] ⚠ нода ${id} не отвечает: ${problem}`);
    if (!problem && peer.silentSince) log(`[cluster] нода ${id} снова отвечает`);
    peer.silentSince = problem ? peer.silentSince || now() : 0;
  }

  return {
    peers,
    isAlive: (id: string): boolean => id === selfIp || peers.get(id)?.silentSince === 0,
    /** How long a node has been silent. 0 for a node that answers, or was not asked yet. */
    downMs(id: string): number {
      const since = peers.get(id)?.silentSince;
      return since ? now() - since : 0;
    },
    async look(): Promise<void> {
      // All nodes are asked at once. A silent one would hold up the news of the others.
      await Promise.all([...peers].map(([id, peer]) => learnKey(id, peer)));
      await Promise.all([...peers].map(([id, peer]) => checkHealth(id, peer)));
    },
  };
}
