/** The nodes that this one knows. Those that answer at their own address count as members of the network. */
import {
  groupOfNode,
  isNodeRecord,
  type NodeProofs,
  type NodeRecord,
  verifyRecord,
  webEndpoint,
} from '@tarvesk/network';
import { RecordBook, type RecordBookOptions } from './record-book.ts';

export interface LiveNode {
  relayId: string;
  endpoint: string;
  /** Nodes of one group are likely to fail together. */
  group: string;
}

export interface RegistryOptions extends RecordBookOptions {
  ownId: string;
  /** Finds out which nodes are real. A private network has no such check, and all its nodes count. */
  proofs?: NodeProofs | undefined;
  /** How long a node counts after its last announcement. */
  maxAgeMs?: number | undefined;
}

const MAX_NODES = 10_000;
const MAX_AGE_MS = 3_600_000;

export class Registry extends RecordBook<NodeRecord> {
  readonly #ownId: string;
  readonly #proofs: NodeProofs | undefined;
  readonly #maxAgeMs: number;
  /** The node that each record describes, read only once: every request goes through all records. */
  readonly #nodes = new WeakMap<NodeRecord, LiveNode[]>();

  constructor({ ownId, proofs, maxAgeMs = MAX_AGE_MS, ...options }: RegistryOptions) {
    super(
      {
        idOf: ({ relayId }) => relayId,
        isRecord: isNodeRecord,
        verify: verifyRecord,
        isWanted: ({ relayId }) => relayId === ownId || proofs?.has(relayId) === true,
        max: MAX_NODES,
      },
      options,
    );
    this.#ownId = ownId;
    this.#proofs = proofs;
    this.#maxAgeMs = maxAgeMs;
  }

  /** The members of the network, in the order in which they became known. */
  nodes(): LiveNode[] {
    const heard = this.#heardOf();
    if (!this.#proofs) return heard;
    const proven = new Set(this.#proofs.proven(heard.filter(({ relayId }) => relayId !== this.#ownId)));
    return heard.filter((node) => node.relayId === this.#ownId || proven.has(node));
  }

  /** Asks announced nodes at their addresses whether they are there. */
  async prove(): Promise<void> {
    await this.#proofs?.check(this.#heardOf().filter(({ relayId }) => relayId !== this.#ownId));
  }

  /** The network from which the node has answered. A node can invent the text of its record, but not this. */
  siteOf = (relayId: string): string | undefined => this.#proofs?.placeOf(relayId);

  #heardOf(): LiveNode[] {
    const now = this.now();
    return [...this.entries()]
      .filter(({ lastSeen }) => now - lastSeen < this.#maxAgeMs)
      .flatMap(({ record }) => this.#read(record));
  }

  #read(record: NodeRecord): LiveNode[] {
    const known = this.#nodes.get(record);
    if (known) return known;
    const { relayId, endpoints } = record;
    // Only the first address in a record counts. An honest node has no other.
    const endpoint = webEndpoint(endpoints[0]);
    const read = endpoint === null ? [] : [{ relayId, endpoint, group: groupOfNode(record) }];
    this.#nodes.set(record, read);
    return read;
  }
}
