/**
 * Weighs what each owner holds or has used, to decide who gives way and whose turn it is. One person can easily have
 * many names: the addresses of a network, subdomains, the users of an own homeserver. So names stand in groups, and the
 * widest groups are compared first. Honest neighbours in a group lose nothing: within it, too, the heaviest gives way.
 */

/**
 * The groups that an owner belongs to, the widest first, and then the owner's own name. In one tree no such path is the
 * beginning of another.
 */
export type Owner = readonly string[];

const NO_GROUPS = new Map<string, Group>();

class Group {
  weight = 0;
  /** The groups inside this one. An owner has none, and tens of thousands of owners share one empty map. */
  groups = NO_GROUPS;
  /**
   * The names of the groups inside, by weight. The table is made when the heaviest is first asked for: many trees never need
   * it.
   */
  #byWeight: Map<number, Set<string>> | undefined;

  heaviest(): string {
    if (!this.#byWeight) {
      this.#byWeight = new Map();
      for (const [name, { weight }] of this.groups) this.#note(name, weight);
    }
    let most = 0;
    for (const weight of this.#byWeight.keys()) if (weight > most) most = weight;
    return this.#byWeight.get(most)?.values().next().value ?? '';
  }

  #note(name: string, weight: number): void {
    this.#byWeight?.set(weight, (this.#byWeight.get(weight) ?? new Set()).add(name));
  }

  weigh(name: string, group: Group, weight: number): void {
    const before = this.#byWeight?.get(group.weight);
    if (before?.delete(name) && before.size === 0) this.#byWeight?.delete(group.weight);
    group.weight = weight;
    if (this.groups === NO_GROUPS) this.groups = new Map();
    if (weight > 0) {
      this.groups.set(name, group);
      this.#note(name, weight);
    } else this.groups.delete(name);
  }
}

/**
 * The share of the free room that one of the widest groups may take, and the share of this that each group inside may
 * take. So a newcomer always finds room.
 */
const [TOP_SHARE, SHARE] = [1 / 4, 1 / 2];
/** While this part of a disk stays free, an owner may store as much as he likes. */
const PLENTY = 1 / 8;

export interface Room {
  readonly free: number;
  readonly total: number;
}

/** The groups of a user or a homeserver. All homeservers of one registered domain are in one group. */
export const senderOf = (domain: string, userId = ''): Owner => [
  domain.split('.').slice(-2).join('.'),
  domain,
  userId,
];

export class OwnerTree {
  readonly #all = new Group();
  /** How many owners and groups have any weight. */
  names = 0;

  /** The weight of all owners together. */
  get weight(): number {
    return this.#all.weight;
  }

  weightOf(group: Owner): number {
    let found: Group | undefined = this.#all;
    for (const name of group) found = found?.groups.get(name);
    return found?.weight ?? 0;
  }

  /** Adds `by` to the owner's weight. A negative number takes away. */
  add(owner: Owner, by: number): void {
    let group = this.#all;
    group.weight += by;
    for (const name of owner) {
      const known = group.groups.get(name);
      const next = known ?? new Group();
      group.weigh(name, next, next.weight + by);
      this.names += Number(next.weight > 0) - Number(known !== undefined);
      group = next;
    }
  }

  /** The owner who gives way when there is too much in all. Among equals it is the one who came first. */
  heaviest(): Owner {
    const path: string[] = [];
    for (let group: Group | undefined = this.#all; group && group.groups.size > 0; ) {
      const name = group.heaviest();
      path.push(name);
      group = group.groups.get(name);
    }
    return path;
  }

  /**
   * The owner whose turn is next: the one who weighs least in the tree `had`, where the widest groups are compared
   * first. Owners and groups that aren't `isOpen` are left out.
   */
  lightest(had: OwnerTree, isOpen: (owner: Owner) => boolean): Owner | undefined {
    return lightestIn(this.#all, had.#all, [], isOpen);
  }

  /** Whether the owner may store `bytes` more on a disk. When room gets short, an owner without neighbours may have more. */
  hasRoom(owner: Owner, bytes: number, { free, total }: Room): boolean {
    return free - bytes >= total * PLENTY || bytes <= this.roomFor(owner, free, 1 - PLENTY);
  }

  /**
   * How much more of `free` the owner may take, where nothing can be taken back later. An owner who has no neighbours
   * in his group gets the share `alone`.
   */
  roomFor(owner: Owner, free: number, alone = SHARE): number {
    let [left, group]: [number, Group | undefined] = [free, this.#all];
    for (const [depth, name] of owner.entries()) {
      const around: number = group?.groups.size ?? 0;
      group = group?.groups.get(name);
      const held = group?.weight ?? 0;
      const hasNeighbours = around > Number(group !== undefined);
      const part = (held + left) * (depth === 0 ? TOP_SHARE : hasNeighbours ? SHARE : alone);
      // Every owner may have one thing, however little room there is.
      left = Math.min(left, Math.max(part - held, held > 0 ? 0 : 1));
    }
    return left;
  }

  /**
   * Shrinks all weights to `part` of what they were. Owners who then weigh less than `least` are forgotten, but what they had
   * still counts for their groups.
   */
  fade(part: number, least: number): void {
    const fadeIn = (group: Group): void => {
      for (const [name, next] of group.groups) {
        fadeIn(next);
        const left = next.weight * part;
        group.weigh(name, next, left < least ? 0 : left);
        if (left < least) this.names--;
      }
    };
    this.#all.weight *= part;
    fadeIn(this.#all);
  }
}

function lightestIn(
  group: Group,
  had: Group | undefined,
  path: Owner,
  isOpen: (owner: Owner) => boolean,
): Owner | undefined {
  if (!isOpen(path)) return undefined;
  if (group.groups.size === 0) return path;
  const weightIn = (name: string): number => had?.groups.get(name)?.weight ?? 0;
  const under = (name: string) =>
    lightestIn(group.groups.get(name) ?? group, had?.groups.get(name), [...path, name], isOpen);
  // The lightest group mostly has an owner who is open. It is tried first, since sorting thousands of others would take long.
  const first = lightest(group.groups.keys(), weightIn);
  const found = first === undefined ? undefined : under(first);
  if (found) return found;
  const others = [...group.groups.keys()].filter((name) => name !== first);
  for (const name of others.sort((a, b) => weightIn(a) - weightIn(b))) {
    const next = under(name);
    if (next) return next;
  }
  return undefined;
}

function lightest(names: Iterable<string>, weightIn: (name: string) => number): string | undefined {
  let [found, least]: [string | undefined, number] = [undefined, Number.POSITIVE_INFINITY];
  for (const name of names) {
    const weight = weightIn(name);
    if (weight >= least) continue;
    [found, least] = [name, weight];
    if (weight === 0) break;
  }
  return found;
}
