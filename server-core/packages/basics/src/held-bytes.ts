/**
 * Bounds what others make a program hold, in all: bytes in memory, or places. Nobody is refused; whoever then holds most
 * gives way: the oldest of his heavier parts.
 */
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface HeldPart {
  /** How much it is now. */
  set(weight: number): void;
  end(): void;
}

export interface HeldBytes {
  /** `drop` ends whatever holds the bytes. */
  hold(owner: Owner, drop: () => void): HeldPart;
}

interface Part {
  readonly drop: () => void;
  weight: number;
}

export function createHeldBytes(room: number): HeldBytes {
  const owners = new OwnerTree();
  const partsOf = new Map<string, Set<Part>>();

  function makeRoom(): void {
    while (owners.weight > room) {
      const owner = owners.heaviest();
      const parts = partsOf.get(owner.join(' ')) ?? new Set<Part>();
      // Finds one of thousands of equals at once, and spares whoever holds little beside others at the same address.
      const average = owners.weightOf(owner) / parts.size;
      const heavy = parts.values().find(({ weight }) => weight >= average);
      if (!heavy) return;
      remove(owner, heavy);
      heavy.drop();
    }
  }

  function remove(owner: Owner, part: Part): void {
    const name = owner.join(' ');
    const parts = partsOf.get(name);
    if (!parts?.delete(part)) return;
    if (parts.size === 0) partsOf.delete(name);
    owners.add(owner, -part.weight);
  }

  return {
    hold(owner, drop) {
      const name = owner.join(' ');
      const part: Part = { drop, weight: 0 };
      const parts = partsOf.get(name) ?? new Set();
      partsOf.set(name, parts.add(part));
      return {
        set(weight) {
          if (weight === part.weight || !partsOf.get(name)?.has(part)) return;
          owners.add(owner, weight - part.weight);
          part.weight = weight;
          makeRoom();
        },
        end: () => remove(owner, part),
      };
    },
  };
}
