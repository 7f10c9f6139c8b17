/** Lists the nodes of the distributed drive that this homeserver knows. */
import { DAY_MS, withoutSlash } from '@tarvesk/basics';
import type { Config } from '../config/index.ts';
import type { DeaddropFed } from '../deaddrop-fed/index.ts';

/** How long a node must be silent to count as gone. By then other nodes have copied its chunks. */
export const NODE_PATIENCE_MS = 7 * DAY_MS;

const GUESS = 'http://127.0.0.1:8820';

const listed = (urls: readonly string[]): string[] => [...new Set(urls.map(withoutSlash).filter(Boolean))];

export type KnownNodes = Pick<DeaddropFed, 'nodes' | 'seeds'>;

export function createFleet(cfg: Pick<Config, 'driveEdges'>, known: KnownNodes | null) {
  const seeds = () => known?.seeds ?? [];
  const set = process.env.DD_DRIVE_LOCAL_URL || seeds().find((seed) => /127\.0\.0\.1|localhost/.test(seed));
  const localNode = withoutSlash(set || GUESS);
  const live = () => (known?.nodes ?? []).map(({ endpoint }) => endpoint);
  const bridges = () => (known?.nodes ?? []).filter(({ bridge }) => bridge).map(({ endpoint }) => endpoint);
  const edges = () => listed(cfg.driveEdges.split(','));
  return {
    localNode,
    /** True when no setting names the local node, so that there may be none. */
    isLocalNodeGuessed: !set,
    /** Public addresses that the operator has set, at which nodes are reached directly. */
    edges,
    /** All nodes that the operator has set, without the local one. */
    named: (): string[] => listed([...edges(), ...seeds()]),
    /** The local node first, then what the operator has set, then the live nodes of the network. */
    all: (): string[] => listed([localNode, ...edges(), ...seeds(), ...live()]),
    /**
     * Nodes that the operator or the maintainer has named. Any other node may say that it keeps a chunk, and have
     * thrown it away.
     */
    keepers: (): string[] => listed([localNode, ...edges(), ...seeds(), ...bridges()]),
    /** All nodes without the public addresses in `edges`. */
    nodes: (): string[] => listed([localNode, ...seeds(), ...live()]),
  };
}

export type Fleet = ReturnType<typeof createFleet>;
