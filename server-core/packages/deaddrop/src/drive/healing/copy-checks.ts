/**
 * Fetches a copy now and then that another node says it has. A node could else confirm everything and keep nothing, and
 * nobody would know before the chunk is needed.
 */
import type { HubState } from '../state.ts';
import type { FleetCandidate } from '../types.ts';

/** Looked through in one go for a copy that lies elsewhere. */
const LOOKS = 5000;
/** A node that can't show so many copies in a row, though it answers, is not counted on. */
const FAILURES = 5;

type Copy = readonly [chunkId: string, drive: FleetCandidate];

export class CopyChecks {
  readonly #hub: Pick<HubState, 'catalog' | 'fleet' | 'peers' | 'log'>;
  #chunks: Iterator<[string, { readonly targets: readonly string[] }]> | undefined;

  constructor(hub: Pick<HubState, 'catalog' | 'fleet' | 'peers' | 'log'>) {
    this.#hub = hub;
  }

  /** One copy, and more of the same node as long as they are missing. */
  async run(): Promise<void> {
    const { fleet, catalog, log } = this.#hub;
    let endpoint: string | undefined;
    for (let failures = 0; failures < FAILURES; failures++) {
      const copy = this.#next(endpoint);
      if (!copy || !(await this.#isMissing(copy))) return;
      endpoint = copy[1].endpoint;
    }
    if (!endpoint) return;
    log(`[drive] узел ${endpoint} не отдаёт копии, которые подтвердил: день без него`);
    for (const driveId of fleet.leaveOut(endpoint)) await catalog.doubt(driveId);
  }

  /** From where the last look ended: in time every chunk has its turn. */
  #next(endpoint: string | undefined): Copy | undefined {
    const { catalog, fleet } = this.#hub;
    const others = fleet
      .entries()
      .filter((drive) => !drive.local && (!endpoint || drive.endpoint === endpoint));
    const byId = new Map(others.map((drive) => [drive.id, drive]));
    if (byId.size === 0) return undefined;
    for (let looks = Math.min(LOOKS, catalog.size); looks > 0; looks--) {
      this.#chunks ??= catalog[Symbol.iterator]();
      const { value, done } = this.#chunks.next();
      if (done) {
        this.#chunks = undefined;
        looks++;
        continue;
      }
      const [chunkId, { targets }] = value;
      const held = targets.map((id) => byId.get(id)).filter((drive) => drive !== undefined);
      const drive = held[Math.floor(Math.random() * held.length)];
      if (drive) return [chunkId, drive];
    }
    return undefined;
  }

  /** Only where the node itself answers: a slow line or a proxy's error page says nothing of the copy. */
  async #isMissing([chunkId, { id, endpoint }]: Copy): Promise<boolean> {
    const { peers, catalog } = this.#hub;
    if (await peers.get(endpoint, chunkId)) return false;
    if (peers.isSilent(endpoint) || (await peers.has(endpoint, chunkId)) === undefined) return false;
    const record = catalog.get(chunkId);
    if (!record?.targets.includes(id)) return false;
    const gone = new Map(record.gone).set(id, -Date.now());
    catalog.set(chunkId, { ...record, targets: record.targets.filter((drive) => drive !== id), gone });
    catalog.commitSoon();
    return true;
  }
}
