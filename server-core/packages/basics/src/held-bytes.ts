/**
 * Bounds what others make a program hold in memory, for each of them and in all. Whoever holds most gives way, his
 * heaviest part first: many small parts protect nobody.
 */

export interface HeldPart {
  /** How much it is now. */
  set(bytes: number): void;
  end(): void;
}

export interface HeldBytes {
  /** `drop` ends whatever holds the bytes. */
  hold(owner: string, drop: () => void): HeldPart;
}

interface Part {
  readonly drop: () => void;
  bytes: number;
}

interface Owner {
  readonly parts: Set<Part>;
  bytes: number;
}

const heaviest = <T extends { readonly bytes: number }>(all: Iterable<T>): T | undefined => {
  let found: T | undefined;
  for (const one of all) if (!found || one.bytes > found.bytes) found = one;
  return found;
};

export function createHeldBytes({ perOwner, total }: { perOwner: number; total: number }): HeldBytes {
  const owners = new Map<string, Owner>();
  let sum = 0;

  function change(owner: Owner, bytes: number): void {
    owner.bytes += bytes;
    sum += bytes;
  }

  function dropHeaviest(owner: Owner | undefined): void {
    const part = owner && heaviest(owner.parts);
    if (!part) return;
    owner.parts.delete(part);
    change(owner, -part.bytes);
    part.drop();
  }

  return {
    hold(name, drop) {
      const owner = owners.get(name) ?? { parts: new Set(), bytes: 0 };
      owners.set(name, owner);
      const part: Part = { drop, bytes: 0 };
      owner.parts.add(part);
      return {
        set(bytes) {
          if (bytes === part.bytes || !owner.parts.has(part)) return;
          change(owner, bytes - part.bytes);
          part.bytes = bytes;
          if (owner.bytes > perOwner) dropHeaviest(owner);
          if (sum > total) dropHeaviest(heaviest(owners.values()));
        },
        end() {
          if (owner.parts.delete(part)) change(owner, -part.bytes);
          if (owner.parts.size === 0 && owners.get(name) === owner) owners.delete(name);
        },
      };
    },
  };
}
