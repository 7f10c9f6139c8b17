/** The nodes that this one knows, and those of them that count as the network's members. */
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
  /** Checks which nodes are real. Absent in a private network, where all nodes count. */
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
  /** The nodes as read from their records. All records are gone through for each request, so each is read only once. */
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

  /** The members, in the order in which they became known. */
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

  /** The network in which the node has answered. A node can't invent that, as it can the text of its record. */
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
    // An honest node has one address, so only the first counts.
    const endpoint = webEndpoint(endpoints[0]);
    const read = endpoint === null ? [] : [{ relayId, endpoint, group: groupOfNode(record) }];
    this.#nodes.set(record, read);
    return read;
  }
}
