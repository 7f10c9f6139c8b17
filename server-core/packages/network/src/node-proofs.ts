/**
 * Which of the announced nodes are real. Names and keys cost nothing, so whoever invents ten thousand nodes would get
 * every packet: a node counts once it answers at its own address, and only a few count at one address.
 */
import { BoundedMap, inParallel } from '@tarvesk/basics';

export interface AnnouncedNode {
  relayId: string;
  endpoint: string;
}

export interface NodeProofNeeds {
  /** The id that the program at this address gives as its own. Fails when nobody answers. */
  nodeIdAt: (endpoint: string) => Promise<unknown>;
  /** What counts as one address, such as a /64 network. Fails when the name leads nowhere. */
  placeOf: (endpoint: string) => Promise<string>;
  now?: () => number;
  /** How long an answer proves its node. */
  validMs?: number;
}

interface Proof {
  place: string;
  endpoint: string;
  at: number;
}

const VALID_MS = 3_600_000;
/** Of the time for which a proof holds, after so much of it the node is asked again. */
const RENEW_AFTER = 1 / 6;
const AT_ONE_PLACE = 4;
const MAX_NODES = 10_000;
const ASKED_AT_ONCE = 16;
/** In one pass; the others have their turn in the next. */
const ASKED_A_PASS = 64;

export class NodeProofs {
  readonly #needs: NodeProofNeeds;
  readonly #now: () => number;
  readonly #validMs: number;
  readonly #proofs: BoundedMap<string, Proof>;
  /** Who did not answer is not asked again for a while, or the silent ones would use up every pass. */
  readonly #silent: BoundedMap<string, true>;

  constructor(needs: NodeProofNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#validMs = needs.validMs ?? VALID_MS;
    this.#proofs = new BoundedMap({ max: MAX_NODES, ttlMs: this.#validMs, now: this.#now });
    this.#silent = new BoundedMap({ max: MAX_NODES, ttlMs: this.#validMs * RENEW_AFTER, now: this.#now });
  }

  /** Asks those whose proof is missing or old. Never fails. */
  async check(nodes: readonly AnnouncedNode[]): Promise<void> {
    const due = nodes.filter((node) => this.#isDue(node)).slice(0, ASKED_A_PASS);
    const answered = await inParallel(due, ASKED_AT_ONCE, (node) => this.#ask(node));
    // When nobody at all answers, it is our own line that is down.
    if (!answered.includes(true)) this.#silent.clear();
  }

  has = (relayId: string): boolean => this.#proofs.has(relayId);

  /** Those who count, of a list in the order in which they became known. */
  proven<Node extends AnnouncedNode>(nodes: readonly Node[]): Node[] {
    const at = new Map<string, number>();
    return nodes.filter(({ relayId, endpoint }) => {
      const proof = this.#proofs.get(relayId);
      if (proof?.endpoint !== endpoint) return false;
      const before = at.get(proof.place) ?? 0;
      at.set(proof.place, before + 1);
      return before < AT_ONE_PLACE;
    });
  }

  #isDue({ relayId, endpoint }: AnnouncedNode): boolean {
    if (this.#silent.has(relayId + endpoint)) return false;
    const proof = this.#proofs.get(relayId);
    return proof?.endpoint !== endpoint || this.#now() - proof.at >= this.#validMs * RENEW_AFTER;
  }

  /** Whether somebody answered, whoever it was. */
  async #ask({ relayId, endpoint }: AnnouncedNode): Promise<boolean> {
    try {
      const [place, found] = await Promise.all([
        this.#needs.placeOf(endpoint),
        this.#needs.nodeIdAt(endpoint),
      ]);
      if (found === relayId) {
        this.#proofs.set(relayId, { place, endpoint, at: this.#now() });
        return true;
      }
      this.#proofs.delete(relayId);
      this.#silent.set(relayId + endpoint, true);
      return true;
    } catch {
      // A node that is away for some minutes keeps its proof while that is valid.
      this.#silent.set(relayId + endpoint, true);
      return false;
    }
  }
}
