/**
 * What each owner holds or has had, weighed for every group that he belongs to. Many names of one owner are cheap (the
 * networks of one customer, the subdomains of one domain, the users of one homeserver), so every decision begins at the top
 * of his path. Neighbours who share a group by chance lose nothing: within it, too, the heaviest gives way.
 */

/** From the widest group to the owner himself. In one tree no owner's path is the beginning of another's. */
export type Owner = readonly string[];

const NO_GROUPS = new Map<string, Group>();

class Group {
  weight = 0;
  /** Tens of thousands of owners have none. */
  groups = NO_GROUPS;
  /** Their names by weight, from when one is first asked for: among tens of thousands of equals none is looked for. */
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

/** Of what is left, for one group; and for one in it of what that has left: a newcomer always finds room. */
const [TOP_SHARE, SHARE] = [1 / 4, 1 / 2];
/** Of a whole disk. While so much is free, nobody's share counts. */
const PLENTY = 1 / 8;

export interface Room {
  readonly free: number;
  readonly total: number;
}

/** A user or a homeserver: all homeservers of one registered domain belong together. */
export const senderOf = (domain: string, userId = ''): Owner => [
  domain.split('.').slice(-2).join('.'),
  domain,
  userId,
];

export class OwnerTree {
  readonly #all = new Group();
  /** Owners and groups. */
  names = 0;

  /** Of all owners. */
  get weight(): number {
    return this.#all.weight;
  }

  weightOf(group: Owner): number {
    let found: Group | undefined = this.#all;
    for (const name of group) found = found?.groups.get(name);
    return found?.weight ?? 0;
  }

  /** `by` is less than nothing for what goes. */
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

  /** Who gives way when there is too much in all. Of equals the one who came first. */
  heaviest(): Owner {
    const path: string[] = [];
    for (let group: Group | undefined = this.#all; group && group.groups.size > 0; ) {
      const name = group.heaviest();
      path.push(name);
      group = group.groups.get(name);
    }
    return path;
  }

  /** The heaviest where he weighs more than `owner` would with so much more; nobody (`[]`) otherwise. */
  heavierThan(owner: Owner, by: number): Owner {
    const heaviest = this.heaviest();
    const parting = heaviest.findIndex((name, depth) => name !== owner[depth]) + 1;
    const weightIn = (path: Owner): number => this.weightOf(path.slice(0, parting));
    return parting > 0 && weightIn(heaviest) > weightIn(owner) + by ? heaviest : [];
  }

  /** Who weighs least in `had`, and his groups before him; of all that `isOpen`, and it is asked of the groups first. */
  lightest(had: OwnerTree, isOpen: (owner: Owner) => boolean): Owner | undefined {
    return lightestIn(this.#all, had.#all, [], isOpen);
  }

  /** Whether so much more of the owner's may be stored on a disk. Who has brought nothing yet is nobody's neighbour. */
  hasRoom(owner: Owner, bytes: number, { free, total }: Room): boolean {
    return free - bytes >= total * PLENTY || bytes <= this.roomFor(owner, free, 1 - PLENTY);
  }

  /** For what can't be taken back: how much more the owner may have of what is free; `alone` is his share without neighbours. */
  roomFor(owner: Owner, free: number, alone = SHARE): number {
    let [left, group]: [number, Group | undefined] = [free, this.#all];
    for (const [depth, name] of owner.entries()) {
      const around: number = group?.groups.size ?? 0;
      group = group?.groups.get(name);
      const held = group?.weight ?? 0;
      const hasNeighbours = around > Number(group !== undefined);
      const part = (held + left) * (depth === 0 ? TOP_SHARE : hasNeighbours ? SHARE : alone);
      // One thing fits for everybody, however little there is.
      left = Math.min(left, Math.max(part - held, held > 0 ? 0 : 1));
    }
    return left;
  }

  /** Keeps `part` of every weight, and forgets who then weighs less than `least`: what he had still counts for his group. */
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
  // Mostly it is the first one, and thousands may wait.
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
