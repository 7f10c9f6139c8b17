/** The nodes that this one knows, and those of them that count as the network's members. */
import { groupOfNode, type NodeProofs, type NodeRecord, verifyRecord, webEndpoint } from '@tarvesk/network';
import { RecordBook, type RecordBookOptions, type RecordEntry } from './record-book.ts';

export interface LiveNode {
  relayId: string;
  endpoint: string;
  /** What fails together. */
  group: string;
}

export interface RegistryOptions extends RecordBookOptions {
  ownId: string;
  /** None on a private network, where everybody counts. */
  proofs?: NodeProofs | undefined;
  /** How long a node counts after it was last heard of. */
  maxAgeMs?: number | undefined;
}

const MAX_NODES = 10_000;
const MAX_AGE_MS = 3_600_000;

export class Registry extends RecordBook<NodeRecord> {
  readonly #ownId: string;
  readonly #proofs: NodeProofs | undefined;
  readonly #maxAgeMs: number;

  constructor({ ownId, proofs, maxAgeMs = MAX_AGE_MS, ...options }: RegistryOptions) {
    super(
      {
        idOf: ({ relayId }) => relayId,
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
    const proofs = this.#proofs;
    if (!proofs) return this.#heardOf();
    // Strangers have this asked on and on: of thousands that are invented no address is read.
    const heard = this.#heardOf((relayId) => relayId === this.#ownId || proofs.has(relayId));
    const proven = new Set(proofs.proven(heard.filter(({ relayId }) => relayId !== this.#ownId)));
    return heard.filter((node) => node.relayId === this.#ownId || proven.has(node));
  }

  /** Asks announced nodes at their addresses whether they are there. */
  async prove(): Promise<void> {
    await this.#proofs?.check(this.#heardOf().filter(({ relayId }) => relayId !== this.#ownId));
  }

  /** The network where the node has answered: it can't be invented, as all that its record says. */
  siteOf = (relayId: string): string | undefined => this.#proofs?.placeOf(relayId);

  #heardOf(isMeant = (_relayId: string) => true): LiveNode[] {
    const now = this.now();
    return [...this.entries()]
      .filter(({ record, lastSeen }) => now - lastSeen < this.#maxAgeMs && isMeant(record.relayId))
      .flatMap(liveNode);
  }
}

function liveNode({ record }: RecordEntry<NodeRecord>): LiveNode[] {
  const { relayId, endpoints } = record;
  // An honest node has one.
  const endpoint = webEndpoint(endpoints[0]);
  return endpoint === null ? [] : [{ relayId, endpoint, group: groupOfNode(record) }];
}
