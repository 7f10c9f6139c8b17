/** Bounds what others make a program hold in memory, for each of them and in all: the heaviest part gives way. */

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
  readonly owner: string;
  readonly drop: () => void;
  bytes: number;
}

export function createHeldBytes({ perOwner, total }: { perOwner: number; total: number }): HeldBytes {
  const parts = new Set<Part>();
  const sums = new Map<string, number>();
  let sum = 0;

  function change(owner: string, bytes: number): number {
    const held = (sums.get(owner) ?? 0) + bytes;
    if (held > 0) sums.set(owner, held);
    else sums.delete(owner);
    sum += bytes;
    return held;
  }

  function dropHeaviest(owner?: string): void {
    let heaviest: Part | undefined;
    for (const part of parts) {
      if (owner !== undefined && part.owner !== owner) continue;
      if (!heaviest || part.bytes > heaviest.bytes) heaviest = part;
    }
    if (!heaviest) return;
    parts.delete(heaviest);
    change(heaviest.owner, -heaviest.bytes);
    heaviest.drop();
  }

  return {
    hold(owner, drop) {
      const part: Part = { owner, drop, bytes: 0 };
      parts.add(part);
      return {
        set(bytes) {
          if (bytes === part.bytes || !parts.has(part)) return;
          const held = change(owner, bytes - part.bytes);
          part.bytes = bytes;
          if (held > perOwner) dropHeaviest(owner);
          if (sum > total) dropHeaviest();
        },
        end() {
          if (parts.delete(part)) change(owner, -part.bytes);
        },
      };
    },
  };
}
