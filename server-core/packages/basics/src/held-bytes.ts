/**
 * Bounds what a program holds for others in all, such as bytes in memory or open connections. Nobody is refused. When there is
 * too much, the owner who holds most loses the oldest of the heavier parts.
 */
import { type Owner, OwnerTree } from './owner-tree.ts';

/** The memory that a waiting frame takes beside its own bytes. Many frames are short, so it counts. */
const FRAME_BYTES = 1024;

export interface HeldPart<Thing = unknown> {
  readonly thing: Thing;
  readonly weight: number;
  /** Sets how much the part weighs now. */
  set(weight: number): void;
  /** Counts a frame that waits in a socket. Call the returned function once the system has taken it. */
  frame(bytes: number): () => void;
  end(): void;
}

/** One thing that an owner holds. It is a single small object, since every open connection has one. */
class Part<Thing> implements HeldPart<Thing> {
  weight = 0;
  readonly owner: Owner;
  readonly thing: Thing;
  /** The collection that the part is in; undefined once the part has ended. */
  among: HeldBytes<Thing> | undefined;

  constructor(among: HeldBytes<Thing>, owner: Owner, thing: Thing) {
    this.among = among;
    this.owner = owner;
    this.thing = thing;
  }

  set(weight: number): void {
    this.among?.weigh(this, weight);
  }

  frame(bytes: number): () => void {
    const weight = FRAME_BYTES + bytes;
    this.set(this.weight + weight);
    return () => this.set(this.weight - weight);
  }

  end(): void {
    this.among?.remove(this);
  }
}

export class HeldBytes<Thing> {
  room: number;
  readonly #drop: (thing: Thing) => void;
  readonly #owners = new OwnerTree();
  /** Each owner's parts, the oldest first. Most owners have one, and an array of one takes a third of the memory of a set. */
  readonly #of = new Map<string, Part<Thing>[]>();

  /** `drop` is called with each thing that has to give way. */
  constructor(room: number, drop: (thing: Thing) => void) {
    this.room = room;
    this.#drop = drop;
  }

  hold(owner: Owner, thing: Thing): HeldPart<Thing> {
    const part = new Part(this, owner, thing);
    const name = owner.join(' ');
    const others = this.#of.get(name);
    if (others) others.push(part);
    else this.#of.set(name, [part]);
    return part;
  }

  /** The owner's parts, the oldest first. */
  of(owner: Owner): readonly HeldPart<Thing>[] {
    return this.#of.get(owner.join(' ')) ?? [];
  }

  weigh(part: Part<Thing>, weight: number): void {
    if (weight === part.weight) return;
    this.#owners.add(part.owner, weight - part.weight);
    part.weight = weight;
    while (this.#owners.weight > this.room && this.#dropHeaviest());
  }

  remove(part: Part<Thing>): void {
    const name = part.owner.join(' ');
    const parts = this.#of.get(name) ?? [];
    part.among = undefined;
    parts.splice(parts.indexOf(part), 1);
    if (parts.length === 0) this.#of.delete(name);
    this.#owners.add(part.owner, -part.weight);
  }

  #dropHeaviest(): boolean {
    const owner = this.#owners.heaviest();
    const parts = this.#of.get(owner.join(' ')) ?? [];
    // The owner's oldest part of at least average weight goes. Light ones stay, and among thousands of equal ones it is
    // found at once.
    const average = this.#owners.weightOf(owner) / parts.length;
    const heavy = parts.find(({ weight }) => weight >= average);
    if (!heavy) return false;
    this.remove(heavy);
    this.#drop(heavy.thing);
    return true;
  }
}
