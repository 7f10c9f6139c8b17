/**
 * Bounds what others make a program hold, in all: bytes in memory, or places. Nobody is refused; whoever then holds most
 * gives way: the oldest of his heavier parts.
 */
import { type Owner, OwnerTree } from './owner-tree.ts';

/** What a frame that waits in a socket takes beside its bytes: many are short. */
const FRAME_BYTES = 1024;

export interface HeldPart<Thing = unknown> {
  readonly thing: Thing;
  readonly weight: number;
  /** How much it is now. */
  set(weight: number): void;
  /** A frame waits in a socket: what this returns is to be called once the system has it. */
  frame(bytes: number): () => void;
  end(): void;
}

/** One object for each: every open connection has one. */
class Part<Thing> implements HeldPart<Thing> {
  weight = 0;
  readonly owner: Owner;
  readonly thing: Thing;
  /** None once it has ended. */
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
  /** The oldest first. Most owners have one, and an array of one takes a third of a set. */
  readonly #of = new Map<string, Part<Thing>[]>();

  /** `drop` ends what has to give way. */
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

  /** The owner's, the oldest first. */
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
    // Finds one of thousands of equals at once, and spares whoever holds little beside others at the same address.
    const average = this.#owners.weightOf(owner) / parts.length;
    const heavy = parts.find(({ weight }) => weight >= average);
    if (!heavy) return false;
    this.remove(heavy);
    this.#drop(heavy.thing);
    return true;
  }
}
